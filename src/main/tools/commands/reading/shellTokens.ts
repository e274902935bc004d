import { homeFolder } from '../../../base/program/appFolders'
import { literalPattern } from '../../../base/text/literalPattern'

/** One word of a command line. */
export interface ShellWord {
  /** As it was written. */
  raw: string
  /** As the program gets it: without quotes and escapes, the home folder put in. */
  text: string
  /** Stands for several names, through an unquoted *, ?, [ or {. */
  isPattern: boolean
  /** Part of it is known only when the command runs: a variable, or the output of another command. */
  isUnknown: boolean
}

type ShellToken =
  | { kind: 'word'; word: ShellWord }
  /** Ends a command or opens and closes a subshell. */
  | { kind: 'operator'; text: string }
  /** The word that follows is its target. `body` is the text of a here-document. */
  | { kind: 'redirect'; operator: string; body?: string }
  /** A command inside a word, as in `$(…)`. */
  | { kind: 'script'; text: string }

export type ShellDialect = 'posix' | 'cmd'

export const systemDialect: ShellDialect = process.platform === 'win32' ? 'cmd' : 'posix'

const redirect = /(?:\d+|&)?(?:<<<|<<-?|<>|<&|<(?!\()|>>|>\||>&|>(?!\())/y
const operator = /&&|\|\||\|&|;;&?|;&|[;&|()\n]/y

/** Cuts a command line as the shell does. Never fails: what isn't closed runs to the end. */
export function readTokens(text: string, dialect = systemDialect): ShellToken[] {
  return new TokenReader(text, dialect).read()
}

/** Whether a part of the line goes on running when the shell has ended. */
export function runsInBackground(line: string): boolean {
  return readTokens(line).some((token) => token.kind === 'operator' && token.text === '&')
}

class TokenReader {
  private readonly tokens: ShellToken[] = []
  private readonly openDocuments: { token: { body?: string }; end?: ShellWord }[] = []
  private word: ShellWord = { raw: '', text: '', isPattern: false, isUnknown: false }

  constructor(
    private readonly source: string,
    private readonly dialect: ShellDialect,
    private at = 0,
  ) {}

  /** Reads to the end, or to a bracket that closes what was opened before. */
  read(isInside = false): ShellToken[] {
    let depth = isInside ? 0 : Infinity
    const blank = this.dialect === 'cmd' ? /[ \t\r]+|\^\r?\n/y : /[ \t\r]+|\\\r?\n|#[^\n]*/y
    while (this.at < this.source.length) {
      if (this.take(blank)) continue
      const into = this.take(redirect)
      if (into) {
        this.addRedirect(into.replace(/^\d+/, ''))
        continue
      }
      const end = this.take(operator)
      if (end === '(') depth++
      if (end === ')' && --depth < 0) {
        this.at--
        break
      }
      if (end) {
        this.tokens.push({ kind: 'operator', text: end })
        if (end === '\n') this.readDocuments()
      } else this.readWord()
    }
    return this.tokens
  }

  private addRedirect(operator: string): void {
    const token: ShellToken = { kind: 'redirect', operator }
    this.tokens.push(token)
    if (operator.startsWith('<<') && operator !== '<<<') this.openDocuments.push({ token })
  }

  /** The texts of here-documents begin on the line after the command. */
  private readDocuments(): void {
    for (const { token, end } of this.openDocuments.splice(0)) {
      if (end === undefined) continue
      const rest = this.source.slice(this.at)
      const close = new RegExp(`^\\t*${literalPattern(end.text)}\\r?$`, 'm').exec(rest)
      const body = rest.slice(0, close?.index)
      token.body = body
      this.at += close ? close.index + close[0].length : rest.length
      if (end.raw === end.text) this.readCommandsIn(body)
    }
  }

  /** The shell runs what stands in `$(…)` and backquotes there, unless the end's name is quoted. */
  private readCommandsIn(document: string): void {
    const reader = new TokenReader(document, this.dialect)
    reader.readDoubleQuotes(/(?!)/y) // quotation marks mean nothing here
    this.tokens.push(...reader.tokens)
  }

  private readWord(): void {
    const start = this.at
    this.word = { raw: '', text: '', isPattern: false, isUnknown: false }
    if (this.dialect === 'cmd') this.readCmdWord()
    else this.readPosixWord()
    this.word.raw = this.source.slice(start, this.at)
    const document = this.openDocuments.at(-1)
    if (document && this.tokens.at(-1) === document.token) document.end = this.word
    this.tokens.push({ kind: 'word', word: this.word })
  }

  private readCmdWord(): void {
    const raw = this.take(/(?:"[^"\n]*"?|\^[^]|[^ \t\r\n;&|()<>"^])+/y) ?? this.source[this.at++] ?? ''
    const plain = raw.replace(/"([^"]*)"?|\^([^])/g, '$1$2')
    const home = plain.replace(/%USERPROFILE%|%HOMEDRIVE%%HOMEPATH%/gi, () => homeFolder())
    this.word.text = home
    this.word.isPattern = /[*?]/.test(home)
    this.word.isUnknown = /%[^%\s]+%/.test(home)
  }

  private readPosixWord(): void {
    const home = this.take(/~(?=[/ \t\r\n;&|()<>]|$)/y)
    if (home) this.word.text = homeFolder()
    else if (this.source[this.at] === '~') this.word.isUnknown = true
    for (;;) {
      const plain = this.take(/[^ \t\r\n;&|()<>'"`\\$*?[{]+/y)
      if (plain) this.word.text += plain
      else if (!this.readSpecial()) return
    }
  }

  /** False at the word's end. */
  private readSpecial(): boolean {
    const quoted = this.take(/'[^']*'?/y)
    if (quoted !== undefined) this.word.text += quoted.replaceAll("'", '')
    else if (this.take(/"/y)) this.readDoubleQuotes()
    else if (this.take(/\\\r?\n/y)) return true
    else if (this.take(/\\/y)) this.word.text += this.source[this.at++] ?? ''
    else if (this.take(/\$/y)) this.readDollar(false)
    else if (this.take(/`/y)) this.readBackquotes()
    else if (this.take(/[<>](?=\()/y)) this.readScript()
    else {
      const wildcard = this.take(/\{\}|[*?[{]/y)
      if (!wildcard) return false
      this.word.text += wildcard
      if (wildcard !== '{}') this.word.isPattern = true
    }
    return true
  }

  private readDoubleQuotes(end = /"/y): void {
    while (this.at < this.source.length && !this.take(end)) {
      const plain = this.take(/[^"\\$`]+/y)
      if (plain) this.word.text += plain
      else if (this.take(/\$/y)) this.readDollar(true)
      else if (this.take(/`/y)) this.readBackquotes()
      else if (this.take(/\\\r?\n/y)) continue
      else {
        this.take(/\\(?=["\\$`])/y)
        this.word.text += this.source[this.at++]
      }
    }
  }

  private readDollar(isQuoted: boolean): void {
    const name = this.take(/\w+|[?$!@*#-]/y)
    if (name) return this.addVariable(name)
    if (this.source.startsWith('((', this.at)) {
      this.word.isUnknown = true
      this.takeBracket('(', ')')
    } else if (this.source[this.at] === '(') this.readScript()
    else if (this.source[this.at] === '{') {
      const inside = this.takeBracket('{', '}')
      this.tokens.push(...readTokens(inside, this.dialect).filter(({ kind }) => kind === 'script'))
      this.addVariable(inside)
    } else if (!isQuoted && this.source[this.at] === "'") {
      // Its escapes may spell any character.
      const quoted = this.take(/'(?:\\[^]|[^'\\])*'?/y) ?? ''
      this.word.text += quoted.slice(1, -1)
      this.word.isUnknown ||= quoted.includes('\\')
    } else if (isQuoted || this.source[this.at] !== '"') this.word.text += '$'
  }

  private addVariable(name: string): void {
    this.word.text += name === 'HOME' ? homeFolder() : `$${name}`
    this.word.isUnknown ||= name !== 'HOME'
  }

  private readScript(): void {
    const start = ++this.at
    const inside = new TokenReader(this.source, this.dialect, start)
    inside.read(true)
    this.at = Math.min(inside.at + 1, this.source.length)
    this.addScript(this.source.slice(start, inside.at))
  }

  private readBackquotes(): void {
    const inside = this.take(/(?:\\[^]|[^`\\])*/y) ?? ''
    this.take(/`/y)
    this.addScript(inside.replace(/\\([`\\$])/g, '$1'))
  }

  private addScript(text: string): void {
    this.tokens.push({ kind: 'script', text })
    this.word.text += '$()'
    this.word.isUnknown = true
  }

  /** What stands between a bracket and the one that closes it. */
  private takeBracket(open: string, close: string): string {
    const start = ++this.at
    for (let depth = 1; this.at < this.source.length; this.at++) {
      if (this.take(/'[^']*'|"(?:\\[^]|[^"\\])*"|\\[^]/y)) this.at--
      else if (this.source[this.at] === open) depth++
      else if (this.source[this.at] === close && --depth === 0) return this.source.slice(start, this.at++)
    }
    return this.source.slice(start)
  }

  private take(pattern: RegExp): string | undefined {
    pattern.lastIndex = this.at
    const found = pattern.exec(this.source)?.[0]
    if (found === undefined) return undefined
    this.at += found.length
    return found
  }
}
