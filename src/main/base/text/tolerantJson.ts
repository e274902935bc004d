/**
 * Reads JSON as models and people write it: with comments, trailing commas, bare keys, single quotes, line
 * breaks and stray backslashes inside strings. Throws on anything incomplete: half a file must
 * never pass for a whole one.
 */
export function parseTolerantJson(text: string): unknown {
  return new TolerantParser(text).parse()
}

/** The fields of an object that are whole, though the text breaks off behind them. */
export function wholeFields(text: string): Record<string, unknown> {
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
      // the last one is not whole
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

  /** A backslash that begins no escape stands for itself, as in a pattern or a path. */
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

  /** The next character that means something; empty at the end. */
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
