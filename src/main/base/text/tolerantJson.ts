/**
 * Parses JSON as models and people write it: with comments, trailing commas, keys without quotes, single quotes, and
 * line breaks and stray backslashes in strings. Throws if the text is incomplete, so that half a file is never
 * accepted.
 */
export function parseTolerantJson(text: string): unknown {
  return new TolerantParser(text).parse()
}

/** Returns the complete fields of an object whose text may end early. */
export function completeFields(text: string): Record<string, unknown> {
  return new TolerantParser(text).fieldsSoFar()
}

const space = /(?:[\s\uFEFF]+|\/\/[^\n]*|\/\*[^]*?\*\/)*/y
const plainValue = /-?\d+(?:\.\d+)?(?:[eE][+-]?\d+)?(?![\w.])|(?:true|false|null)(?!\w)/y
const bareKey = /[\p{L}_$][\p{L}\p{N}_$-]*/uy
const stringPart = { '"': /[^"\\]+/y, "'": /[^'\\]+/y }
const escapes: Record<string, string> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f', '\n': '' }

type Quote = keyof typeof stringPart

class TolerantParser {
  private at = 0

  constructor(private readonly text: string) {}

  parse(): unknown {
    const value = this.value()
    if (this.next() !== '') this.fail('多余的内容')
    return value
  }

  fieldsSoFar(): Record<string, unknown> {
    const entries: [string, unknown][] = []
    try {
      if (this.next() === '{') this.object(entries)
    } catch {
      // the last field is incomplete
    }
    return Object.fromEntries(entries)
  }

  private value(): unknown {
    const start = this.next()
    if (start === '{') return this.object()
    if (start === '[') return this.list()
    if (start === '"' || start === "'") return this.string(start)
    const plain = this.match(plainValue)
    return plain === '' ? this.fail('缺少值') : JSON.parse(plain)
  }

  private object(entries: [string, unknown][] = []): unknown {
    this.at += 1
    while (this.next() !== '}') {
      const key = this.key()
      if (this.next() !== ':') this.fail('缺少冒号')
      this.at += 1
      entries.push([key, this.value()])
      this.separator('}')
    }
    this.at += 1
    return Object.fromEntries(entries)
  }

  private list(): unknown[] {
    const items: unknown[] = []
    this.at += 1
    while (this.next() !== ']') {
      items.push(this.value())
      this.separator(']')
    }
    this.at += 1
    return items
  }

  private separator(end: string): void {
    const found = this.next()
    if (found === ',') this.at += 1
    else if (found !== end) this.fail(`缺少逗号或 ${end}`)
  }

  private key(): string {
    const start = this.next()
    if (start === '"' || start === "'") return this.string(start)
    return this.match(bareKey) || this.fail('缺少键名')
  }

  private string(quote: Quote): string {
    let value = ''
    this.at += 1
    while (this.at < this.text.length) {
      value += this.match(stringPart[quote])
      const end = this.text[this.at]
      this.at += 1
      if (end === quote) return value
      if (end === '\\') value += this.escape()
    }
    return this.fail('字符串没有结束')
  }

  /** Reads an escape sequence. An unknown one is kept with its backslash, as in a regular expression or a path. */
  private escape(): string {
    const char = this.text[this.at] ?? ''
    this.at += 1
    if (char === 'u') {
      const code = this.text.slice(this.at, this.at + 4)
      if (!/^[\da-f]{4}$/i.test(code)) return '\\u'
      this.at += 4
      return String.fromCharCode(Number.parseInt(code, 16))
    }
    if ('"\'\\/`'.includes(char)) return char
    return escapes[char] ?? `\\${char}`
  }

  /** Skips spaces and comments, and returns the next character; empty at the end. */
  private next(): string {
    this.match(space)
    return this.text[this.at] ?? ''
  }

  private match(pattern: RegExp): string {
    pattern.lastIndex = this.at
    const found = pattern.exec(this.text)?.[0] ?? ''
    this.at += found.length
    return found
  }

  private fail(reason: string): never {
    throw new SyntaxError(`${reason}（位置 ${this.at}）`)
  }
}
