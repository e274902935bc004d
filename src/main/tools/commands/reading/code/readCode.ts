import { codeCalls, codePathCalls, modules, sharedNames } from './codeCalls'
import { possibleSendings } from './possibleSendings'
import { requestIn } from './requestIn'
import { readCodeTokens, type CodeLanguage, type CodeToken } from './codeTokens'
import {
  emptyValue,
  plainWord,
  anyName,
  unknownPart,
  unknownValue,
  wordOf,
  type ShellValue,
  type ShellWord,
} from '../words/ShellWord'

interface CodeContext {
  language: CodeLanguage
  home: string
  /** The folder of the script file. */
  ownFolder: string
  /** Whether the code is in a file, which someone else could have written. */
  isInFile: boolean
}

/** The value of an expression, as far as it is known. */
type Value = ShellValue & {
  items?: Value[]
  isPath?: boolean
  /** Whether it is a module, as returned by `require`. */
  isModule?: boolean
  /** The path of an open file, which its `name` property returns. */
  openFile?: Value
  /** The function that a variable refers to, as in `const remove = fs.rmSync`. */
  calls?: string
  /** Whether the text can't be known from the code, because it was decoded or read from a file or the network. */
  isHidden?: boolean
  /** Whether it is a named argument, such as `shell=True` or `{ shell: true }`. */
  isOption?: boolean
}

/**
 * Returns the file operations and program calls in program code as equivalent shell commands. Evaluates paths that
 * are built from texts, variables and the home folder.
 */
export function readCode(code: string, context: CodeContext): ShellWord[][] {
  const tokens = withWorkers(readCodeTokens(code, context.language), context.language)
  const first = new CodeReader(tokens, context)
  first.readAll()
  // The second pass knows variables that are defined after their first use, such as those in a `for` expression.
  const second = new CodeReader(tokens, context, [], first.variables)
  second.readAll()
  const sendings = possibleSendings(tokens, context.isInFile).map((call) =>
    call.map((value) => wordOf(value)),
  )
  return [...second.calls, ...sendings]
}

/** Adds the code that is passed to a worker as a text, as in `new Worker("…", { eval: true })`. */
function withWorkers(tokens: CodeToken[], language: CodeLanguage): CodeToken[] {
  if (language !== 'script' || !tokens.some(({ text }) => text === 'Worker')) return tokens
  const texts = tokens.flatMap(({ kind, text }) => (kind === 'text' && /\brequire\(/.test(text) ? text : []))
  return [...tokens, ...texts.flatMap((text) => readCodeTokens(text, language))]
}

const maxDepth = 200
const temporaryFolder = process.env.TMPDIR || '/tmp'

class CodeReader {
  private at = 0
  private depth = 0
  /** The working directory for the next program call. */
  private folder: Value | undefined

  constructor(
    private readonly tokens: readonly CodeToken[],
    private readonly context: CodeContext,
    readonly calls: ShellWord[][] = [],
    readonly variables = new Map<string, Value>(),
  ) {}

  readAll(): Value | undefined {
    let last: Value | undefined
    while (this.at < this.tokens.length) last = this.readExpression() ?? this.skip() ?? last
    return last
  }

  private skip(): undefined {
    this.at++
  }

  private isMark(text: string, at = this.at): boolean {
    const token = this.tokens[at]
    return token?.kind === 'mark' && token.text === text
  }

  private take(text: string): boolean {
    const isThere = this.isMark(text)
    if (isThere) this.at++
    return isThere
  }

  /** Evaluates an expression, which can join texts and paths. Returns undefined if there is none at this position. */
  private readExpression(): Value | undefined {
    if (this.depth > maxDepth) return undefined
    this.depth++
    const value = this.readSum()
    this.depth--
    return value
  }

  private readSum(): Value | undefined {
    let value = this.readOperand()
    while (value) {
      const isAwk = this.context.language === 'awk'
      if (this.take('+') || (this.context.language === 'perl' && this.take('.')))
        value = joined(value, this.readOperand())
      else if (value.isPath && this.take('/'))
        value = { ...joined(value, this.readOperand(), '/'), isPath: true }
      else if (isAwk && this.take('>'))
        this.addCall(['tee', '$1'], undefined, [this.readExpression() ?? unknownValue])
      else if (isAwk && this.take('|')) {
        // `"date" | getline` runs the left side, `print | "sort"` the right side.
        const isRead = this.tokens[this.at]?.text === 'getline'
        const behind = this.readExpression() ?? unknownValue
        if (!isRead && /(?:^|\/)\w*sh$/.test(behind.text)) this.addUnknownCall()
        this.addCall(['sh', '-c', '$1'], undefined, [isRead ? value : behind])
      } else if (this.tokens[this.at]?.kind === 'text' || (isAwk && this.tokens[this.at]?.kind === 'name'))
        value = joined(value, this.readOperand())
      else return value
    }
    return undefined
  }

  private readOperand(): Value | undefined {
    const token = this.tokens[this.at]
    if (!token) return undefined
    if (token.kind === 'text') {
      this.at++
      return this.readMethods(this.valueIn(token))
    }
    if (token.kind === 'command') {
      this.at++
      this.addCall(['sh', '-c', '$1'], undefined, [plainWord(token.text)])
      return unknownValue
    }
    if (token.kind === 'name') return this.readName()
    if (this.take('(')) return this.readMethods(this.readList(')').at(-1) ?? unknownValue)
    if (this.take('[')) return listOf(this.readList(']'))
    if (!this.take('{')) return undefined
    this.readList('}')
    return { ...unknownValue, isOption: true }
  }

  /** Reads everything up to a closing bracket, and returns the values between the commas. */
  private readList(end: string): Value[] {
    const values: Value[] = []
    let isNew = true
    while (this.at < this.tokens.length && !this.take(end)) {
      const value = this.readExpression()
      if (value && isNew && !value.isOption) values.push(value)
      isNew = !value && this.isMark(',')
      if (!value) this.at++
    }
    return values
  }

  /** Reads a variable, or a call with all names before it, such as `fs.promises.rm(…)`. */
  private readName(): Value | undefined {
    // After a bracket or regular expression, the name is a method of the previous value.
    const names: string[] = this.isMark('.', this.at - 1) ? [''] : []
    do names.push(this.tokens[this.at++]!.text.replace(/^[$@]/, ''))
    while (this.isName(this.at + 1) && ['.', '::', '->', '?.'].some((mark) => this.take(mark)))
    const name = names.at(-1)!
    // An alias, as in `import { rm as remove }`, `import os as o` or `const { rm: remove } = …`.
    if (this.isName(this.at + 1) && (this.isWord('as') || (codeCalls.has(name) && this.isMark(':')))) {
      this.at++
      const isModule = modules.test(name)
      this.variables.set(this.tokens[this.at++]!.text, { ...unknownValue, calls: name, isModule })
      return unknownValue
    }
    // A type annotation, as in `const file: string = …`.
    if (this.isMark(':') && this.isName(this.at + 1) && this.isMark('=', this.at + 2)) this.at += 2
    if (names.length === 1 && /^(?:in|of)$/.test(this.tokens[this.at]?.text ?? '')) {
      // `os.walk` returns the folder as the first value, then its content.
      let first = this.at++ - 1
      while (this.isMark(',', first - 1)) first -= 2
      const items: Value = this.readExpression() ?? unknownValue
      if (items.isPath) this.variables.set(this.tokens[first]!.text, items)
      return unknownValue
    }
    if (names.length === 1 && (this.take('=') || (name === 'cwd' && this.take(':')))) {
      const value = this.readExpression() ?? unknownValue
      if (name === 'cwd') this.folder = value
      this.variables.set(name, value)
      return { ...value, isOption: true }
    }
    if (/^(?:environ|env|ENV|ENVIRON)$/.test(name) && (this.take('[') || this.take('{'))) {
      const variable = this.tokens[this.at]?.text
      this.at += 2
      return this.readMethods(this.environment(variable))
    }
    const owner = this.variables.get(names[0]!)
    if (this.take('(')) return this.readMethods(this.readCall(names, names.length > 1 ? owner : undefined))
    if (name === 'eval' && this.context.language === 'perl' && !this.isMark('{') && !this.isMark(';'))
      return this.evaluate(this.readExpression())
    // Calls in Perl and awk need no brackets.
    if (codeCalls.has(name) && /^(?:perl|awk)$/.test(this.context.language) && !this.isMark(';')) {
      const given = [this.readExpression() ?? unknownValue]
      while (this.take(',')) given.push(this.readExpression() ?? unknownValue)
      return this.call(names, given, undefined)
    }
    return this.readMethods(names.length > 1 ? this.property(names, owner) : (owner ?? this.constant(name)))
  }

  private isWord(text: string): boolean {
    return this.isName(this.at) && this.tokens[this.at]!.text === text
  }

  private isName(at: number): boolean {
    return this.tokens[at]?.kind === 'name'
  }

  /** Reads the methods that are called on a value, as in `Path('a').unlink()`. */
  private readMethods(value: Value): Value {
    let result = value
    while (this.isName(this.at + 1) && this.take('.')) {
      const name = this.tokens[this.at++]!.text
      result = this.take('(') ? this.readCall([name], result) : this.property([name], result)
    }
    return result
  }

  /** Reads the arguments of a call. */
  private readCall(names: readonly string[], owner: Value | undefined): Value {
    const start = this.at
    const args = this.readList(')')
    const request = requestIn({ names, args, tokens: this.tokens.slice(start, this.at) })
    if (request) this.calls.push(request.map((value) => wordOf(value)))
    return this.call(names, args, owner)
  }

  private call(names: readonly string[], args: Value[], owner: Value | undefined): Value {
    const renamed = names.length === 1 ? this.variables.get(names[0]!)?.calls : undefined
    const name = renamed ?? names.at(-1)!
    const [first = unknownValue] = args
    // A function as an argument, as in `map(os.remove, files)` or `files.forEach(fs.unlinkSync)`.
    const given = args.find(({ calls }) => calls)
    if (given)
      this.call(
        [given.calls!],
        [...(owner ? [owner] : []), ...args.filter((arg) => arg !== given)],
        undefined,
      )
    const { home, ownFolder, language, isInFile } = this.context
    if (runsCode(names, language)) return this.evaluate(name === 'Function' ? args.at(-1) : first)
    const made = owner?.isPath ? codePathCalls.get(name) : undefined
    const isMethod =
      !owner?.isModule && (names.length > 1 ? !modules.test(names.at(-2)!) : owner !== undefined)
    const isElse = isMethod && sharedNames.has(name) && !(owner?.isPath && name === 'open')
    const known =
      made ??
      (isElse ? undefined : (codeCalls.get(renamed ?? names.slice(-2).join('.')) ?? codeCalls.get(name)))
    if (isElse) this.folder = undefined
    else if (name === 'open' || name === 'openSync' || name === 'fopen') this.addOpenedFile(owner, args)
    else if (known) this.addCall(known, owner, args)
    else if (/^(?:walk|rglob)$/.test(name))
      this.addCall(['find', '$1'], owner, owner?.isPath ? [owner] : args)
    else if (readsFile.test(name) || /^(?:File|IO)\.read$/.test(names.join('.')))
      this.addReadFile(owner?.isPath ? owner : first)
    this.folder = undefined
    switch (name) {
      case 'homedir':
      case 'home':
        return pathValue(home)
      case 'join':
      case 'joinpath':
      case 'resolve':
        return (owner?.isPath ? [owner, ...args] : args).reduce(
          (path, part) => ({ ...joined(path, part, path.text && '/'), isPath: true }),
          { ...emptyValue },
        )
      case 'expand_path':
      case 'expanduser':
        return pathValue((owner ?? first).text.replace(/^~(?=\/|$)/, home))
      case 'Path':
      case 'PurePath':
      case 'String':
      case 'str':
      case 'normalize':
      case 'abspath':
      case 'realpath':
      case 'realpathSync':
      case 'toString':
      case 'as_posix':
        return { ...(owner ?? first), isPath: true }
      case 'dirname':
        return first.text === '__file__'
          ? pathValue(ownFolder)
          : { ...joined(first, plainWord('..'), '/'), isPath: true }
      case 'require':
      case '__import__':
        return { ...unknownValue, isModule: true }
      case 'cwd':
      case 'getcwd':
        return pathValue('.')
      case 'tmpdir':
      case 'gettempdir':
        return pathValue(temporaryFolder)
      case 'mkdtemp':
      case 'mkdtempSync':
      case 'mkstemp':
        return pathValue(`${temporaryFolder}/${unknownPart}`)
      case 'NamedTemporaryFile':
        return { ...unknownValue, openFile: pathValue(`${temporaryFolder}/${unknownPart}`) }
      case 'getenv':
        return this.environment(first.text)
      case 'glob':
      case 'iglob':
      case 'globSync':
      case 'rglob': {
        const below = owner?.isPath ? `${owner.text}/${name === 'rglob' ? '**/' : ''}` : ''
        return { text: below + first.text, isPattern: true, isPath: true }
      }
      case 'iterdir':
      case 'scandir':
        return { text: `${(owner?.isPath ? owner : first).text}/*`, isPattern: true, isPath: true }
      case 'walk':
        return { text: `${first.text}/**`, isPattern: true, isPath: true }
      case 'URI':
      case 'URL':
        return first
      case 'basename':
        return anyName
      case 'split':
        return listOf((owner ?? first).text.split(/\s+/).map((text) => plainWord(text)))
      default:
        return {
          ...unknownValue,
          isHidden:
            decoders.test(name) ||
            args.some(({ text }) => /^(?:base64|hex|rot_?13)$/.test(text)) ||
            (!isInFile && readers.test(name)) ||
            [owner, ...args].some((value) => value?.isHidden),
        }
    }
  }

  /** Analyzes a text as code of the same language. */
  private evaluate(code: Value = unknownValue): Value {
    const { language, isInFile } = this.context
    if (!code.text.startsWith(unknownPart))
      new CodeReader(readCodeTokens(code.text, language), this.context, this.calls, this.variables).readAll()
    else if (!isInFile || code.isHidden) this.addUnknownCall()
    return unknownValue
  }

  private addUnknownCall(): void {
    this.calls.push([plainWord('eval'), wordOf(unknownValue)])
  }

  /** Records that a file is opened for writing or reading. */
  private addOpenedFile(owner: Value | undefined, args: readonly Value[]): void {
    const file = owner?.isPath ? owner : args[0]
    const texts = args.map(({ text }) => text)
    // In Perl, the file follows its handle, and the mode is a separate argument or a prefix.
    const target = texts.find((text) => /^\s*\+?>/.test(text))
    const isWritten = texts
      .slice(owner?.isPath ? 0 : 1)
      .some((text) => /^[rwax]?b?t?[wax+]b?t?\+?$/.test(text))
    if (target !== undefined)
      this.addCall(['tee', '$1'], undefined, [
        target.trim().length > 2 ? plainWord(target.replace(/^[\s+>]+/, '')) : args.at(-1)!,
      ])
    else if (isWritten && file) this.addCall(['tee', '$1'], undefined, [file])
    else if (file) this.addReadFile(file)
  }

  private addReadFile(file: Value): void {
    if (!file.text.startsWith(unknownPart)) this.addCall(['wc', '$1'], undefined, [file])
  }

  private property(names: readonly string[], owner: Value | undefined): Value {
    const line = names.join('.')
    if (/\benv\.\w+$/.test(line)) return this.environment(names.at(-1))
    if (/^import\.meta\.(?:dirname|url)$/.test(line)) return pathValue(this.context.ownFolder)
    if (line === 'Dir.home') return pathValue(this.context.home)
    const name = names.at(-1)!
    if (name === 'name' && owner?.openFile) return owner.openFile
    if (name === 'parent' && owner) return { ...joined(owner, plainWord('..'), '/'), isPath: true }
    const isFunction = codeCalls.has(name) && (!sharedNames.has(name) || modules.test(names.at(-2) ?? ''))
    return isFunction ? { ...unknownValue, calls: name } : unknownValue
  }

  private constant(name: string): Value {
    if (name === '__dirname') return pathValue(this.context.ownFolder)
    return name === '__file__' || name === '__filename' ? plainWord('__file__') : unknownValue
  }

  private environment(name = ''): Value {
    const value = name === 'HOME' || name === 'USERPROFILE' ? this.context.home : process.env[name]
    return value === undefined ? unknownValue : pathValue(value)
  }

  /** Returns the value of a text, which can contain expressions. */
  private valueIn({ text, holds }: Extract<CodeToken, { kind: 'text' }>): Value {
    if (holds === 'text') return plainWord(text)
    const pattern = {
      template: /\$\{([^}]*)\}/g,
      format: /\{([^}]*)\}/g,
      variables: /#\{([^}]*)\}|\$(ENV\{\w+\}|\w+)/g,
    }[holds]
    return plainWord(
      text.replace(pattern, (_, inside?: string, variable?: string) => {
        const tokens = readCodeTokens(inside ?? variable ?? '', this.context.language)
        return new CodeReader(tokens, this.context, this.calls, this.variables).readAll()?.text ?? unknownPart
      }),
    )
  }

  private addCall(form: readonly string[], owner: Value | undefined, args: readonly Value[]): void {
    const first: Value = args[0] ?? unknownValue
    const isUnknown = first.text.startsWith(unknownPart)
    if (form.join(' ') === 'tee $1' && args.length === 0) return // it writes to a file that is already open
    // A command that is built elsewhere could be anything, but is usually harmless.
    const isLine = this.context.language === 'awk' // awk reads commands from its input
    if (isUnknown && form[0] === 'sh') return first.isHidden || isLine ? this.addUnknownCall() : undefined
    const flat = args.flatMap((value) => value.items ?? [value])
    const words = form.flatMap((part) => {
      if (part === '$@') return flat
      if (part === '$0') return [owner ?? unknownValue]
      if (!part.startsWith('$')) return [plainWord(part)]
      const value: Value = args[Number(part.slice(1)) - 1] ?? unknownValue
      return value.items ?? [value]
    })
    const moved = this.folder ? [plainWord('env'), plainWord('-C'), this.folder] : []
    this.calls.push([...moved, ...words].map((value) => wordOf(value)))
  }
}

const decoders =
  /^(?:atob|a2b_\w+|\w*b(?:16|32|64|85)decode|decode(?:64|bytes|_base64)|base64_decode|unhexlify|fromhex|hex2bin|decompress|inflate\w*|gunzip\w*|gzinflate|unescape|fromCharCode|chr|str_rot13|reverse|reversed|translate)$/
const readsFile =
  /^(?:read\w+|load\w*|createReadStream|file_get_contents|imread|Document|Presentation|ZipFile|PdfReader|connect)$/
const readers = /^(?:read|read_text|readlines?|readFile(?:Sync)?|urlopen|fetch|file_get_contents)$/

/** Whether a function runs its argument as code, as `eval` does. */
function runsCode(names: readonly string[], language: CodeLanguage): boolean {
  const name = names.at(-1)!
  if (language === 'script') {
    const isOwn = names.length === 1 || /^(?:window|globalThis|global|self)$/.test(names.at(-2)!)
    return isOwn
      ? /^(?:eval|Function)$/.test(name)
      : names[0] === 'vm' && /^(?:run|Script|compile)/.test(name)
  }
  if (language === 'python')
    return /^(?:eval|exec)$/.test(name) && (names.length === 1 || /^(?:__)?builtins/.test(names[0]!))
  return names.length === 1 && /^(?:eval|instance_eval|class_eval|create_function)$/.test(name)
}

function pathValue(text: string): Value {
  return { text, isPattern: false, isPath: true }
}

function listOf(items: Value[]): Value {
  return { text: items.map(({ text }) => text).join(' '), isPattern: false, items }
}

function joined(a: Value, b: Value = unknownValue, between = ''): Value {
  // Joining an absolute path to a folder returns the absolute path.
  const text = between && b.text.startsWith('/') ? b.text : `${a.text}${between}${b.text}`
  return { text, isPattern: a.isPattern || b.isPattern, isHidden: a.isHidden || b.isHidden }
}
