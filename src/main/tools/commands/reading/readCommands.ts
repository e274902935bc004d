import { basename } from 'node:path'
import type { Command, ProgramCall } from '../types'
import { calledByFind, outputOf, scriptOf, shells } from './innerScripts'
import { change, isChange, moved, settle, type ShellPlace } from './shellPlace'
import { readTokens, systemDialect, type ShellDialect, type ShellWord } from './shellTokens'
import { takeFolderOption, unwrap } from './wrappers'

interface Redirect {
  operator: string
  target: ShellWord
}

/** One program call of a command line, however it is wrapped up. */
export interface ShellCommand {
  /** The program in lower case, without folder and ending. */
  name: string
  args: ShellWord[]
  /** What runs it, such as sudo, npx or xargs, from the outside in. */
  wrappers: string[]
  redirects: Redirect[]
  /** Where it may run: after a `cd` that can fail, the folder before it too. Empty when nobody can tell. */
  folders: string[]
  /** What it reads from its standard input, as far as the command line says so. */
  input: string | undefined
  /** The shell of the command line runs it: a `cd` there moves all that follows. */
  isOuter: boolean
}

/** Commands joined by `&&` and the like, which run in the background together. */
interface List {
  /** The position of its first command. */
  start: number
  place: ShellPlace
}

interface Around {
  place: ShellPlace
  wrappers: string[]
  redirects: Redirect[]
  input: string | undefined
  isOuter: boolean
}

/** Words of the shell's own language, before a command or an assignment. */
const shellWords = new Set(
  'if then elif else fi while until do done esac { } ! coproc export local declare readonly'.split(' '),
)
const assignment = /^(\w+)\+?=/
const headers = new Set(['for', 'select', 'case'])

/**
 * Every program that a command starts, in order: behind wrappers such as `sudo` and `timeout`, inside
 * `bash -c`, `$(…)`, `find -exec` and here-documents. `cd` is followed.
 */
export function readCommands(command: Command, folder: string, dialect?: ShellDialect): ShellCommand[] {
  if (typeof command !== 'string') return [readProgram(command, folder)]
  const reader = new CommandReader(dialect)
  const place = { folders: [folder], previous: [folder], ifFailed: [] }
  reader.read(command, { place, wrappers: [], redirects: [], input: undefined, isOuter: true })
  return reader.commands
}

function readProgram({ program, args, code }: ProgramCall, folder: string): ShellCommand {
  return {
    name: programName(program),
    args: args.map((text) => ({ raw: text, text, isPattern: false, isUnknown: false })),
    ...{ wrappers: [], redirects: [], folders: [folder], input: code, isOuter: true },
  }
}

/** The command as one line of plain words. */
export function commandLine({ name, args }: Pick<ShellCommand, 'name' | 'args'>): string {
  return [name, ...args.map(({ text }) => text)].join(' ')
}

class CommandReader {
  readonly commands: ShellCommand[] = []
  /** What the line itself puts into files and variables, by `name` and `=name`. */
  private readonly texts = new Map<string, string>()

  constructor(private readonly dialect: ShellDialect | undefined) {}

  read(line: string, outer: Around): void {
    const opened: { place: ShellPlace; list: List }[] = []
    let { place, input } = outer
    let list = this.beginList(place)
    let words: ShellWord[] = []
    let redirects: Redirect[] = []
    let into: { operator: string; body?: string } | undefined
    const around = (): Around => ({
      ...outer,
      place,
      redirects,
      input: inputOf(redirects) ?? input,
      isOuter: outer.isOuter && opened.length === 0,
    })
    const end = (operator: string) => {
      const given = around()
      if (words.length + redirects.length > 0) this.readWords(words, given)
      input = operator.startsWith('|') && operator !== '||' ? outputOf(words, given.input) : undefined
      if (operator !== '&&') settle(place)
      words = []
      redirects = []
    }

    for (const token of readTokens(line, this.dialect)) {
      if (token.kind === 'script') {
        this.read(token.text, { ...around(), place: { ...place }, isOuter: false })
      } else if (token.kind === 'redirect') {
        into = token
      } else if (token.kind === 'operator') {
        end(token.text)
        if (token.text === '(') {
          opened.push({ place, list })
          place = { ...place }
        } else if (token.text === ')') ({ place, list } = opened.pop() ?? { place, list })
        else if (this.isBackground(token.text)) place = this.leaveToSubshell(list)
        if (/^[;&\n(]$/.test(token.text)) list = this.beginList(place)
      } else if (into) {
        const text = into.body ?? token.word.text
        redirects.push({ operator: into.operator, target: { ...token.word, text } })
        into = undefined
      } else words.push(token.word)
    }
    end('')
  }

  private beginList(place: ShellPlace): List {
    return { start: this.commands.length, place: { ...place } }
  }

  /** For the Windows shell the sign only parts two commands. */
  private isBackground(operator: string): boolean {
    return operator === '&' && (this.dialect ?? systemDialect) === 'posix'
  }

  /** `cd web && npm start &` leaves the shell where it was. */
  private leaveToSubshell({ start, place }: List): ShellPlace {
    for (const command of this.commands.slice(start)) command.isOuter = false
    return place
  }

  /** One command, whose wrappers are taken off one by one. */
  private readWords(all: readonly ShellWord[], around: Around): void {
    const start = all.findIndex(({ raw }) => !shellWords.has(raw) && !assignment.test(raw))
    const [program, ...args] = start < 0 ? [] : all.slice(start)
    for (const { text } of start < 0 ? all : all.slice(0, start)) {
      const name = assignment.exec(text)?.[1]
      if (name) this.texts.set(`=${name}`, text.replace(assignment, ''))
    }
    if (program?.raw === 'function') return this.readWords(args.slice(1), around)
    if (program ? headers.has(program.raw) : around.redirects.length === 0) return
    const line = program && this.lineBehind(program, around)
    if (line !== undefined)
      return this.read([line, ...args.map(({ raw }) => raw)].join(' '), inside(around, program?.text))
    const name = program ? programName(program.text) : '' // a redirection needs no program
    const inner = unwrap(name, args)
    if (inner) {
      const place = inner.folder ? moved(around.place, inner.folder) : around.place
      return this.readWords(inner.words, { ...around, place, wrappers: [...around.wrappers, inner.wrapper] })
    }
    this.addCommand(name, args, around)
    const printed = program && outputOf([program, ...args], around.input)
    if (printed !== undefined) this.noteWritten(printed, around.redirects)
  }

  private noteWritten(text: string, redirects: Redirect[]): void {
    for (const { operator, target } of redirects) {
      const file = basename(target.text)
      const before = operator === '>>' ? this.texts.get(file) : undefined
      if (operator.startsWith('>')) this.texts.set(file, [before, text].filter(Boolean).join('\n'))
    }
  }

  /**
   * The command line that a program's name stands for: the value of a variable, a script that the line has
   * written before, or what a wrapper such as `npx -c` is given in quotes.
   */
  private lineBehind({ raw, text }: ShellWord, { wrappers }: Around): string | undefined {
    const variable = /^"?\$\{?(\w+)\}?"?$/.exec(raw)?.[1]
    const known = this.takeText(variable ? `=${variable}` : basename(text))
    return known ?? (wrappers.length > 0 && /\s/.test(text) ? text : undefined)
  }

  /** Each text is read once: it may name itself. */
  private takeText(name: string): string | undefined {
    const text = this.texts.get(name)
    this.texts.delete(name)
    return text
  }

  private addCommand(program: string, args: ShellWord[], around: Around): void {
    const file = args.find(({ text }) => !text.startsWith('-'))
    const name = basename(file?.text ?? '')
    const script = shells.has(program) ? this.takeText(name) : this.texts.get(name)
    this.readInside(program, args, { ...around, input: file ? script : around.input })
    const elsewhere = takeFolderOption(program, args)
    const place = elsewhere?.folder ? moved(around.place, elsewhere.folder) : around.place
    const { wrappers, redirects, input = script, isOuter } = around
    const call = { name: program, args: elsewhere?.args ?? args, wrappers, redirects, input, isOuter }
    this.commands.push({ ...call, folders: place.folders })
    if (isChange(program)) change(around.place, program, args)
  }

  /** What a command runs that it is given as text or as words. */
  private readInside(name: string, args: ShellWord[], around: Around): void {
    const script = scriptOf(name, args, around.input)
    const inner = inside(around, name)
    if (script !== undefined) {
      const isRead = script === around.input // and nothing is left for the commands in it
      this.read(script, { ...(name === 'eval' ? around : inner), ...(isRead && { input: undefined }) })
    }
    if (name === 'find') this.readWords(calledByFind(args), inner)
  }
}

function inside(around: Around, wrapper = ''): Around {
  const wrappers = [...around.wrappers, wrapper]
  return { ...around, place: { ...around.place }, wrappers, isOuter: false }
}

function programName(text: string): string {
  const name = basename(text.replaceAll('\\', '/')).toLowerCase()
  return name.replace(/(?<=.)@.*$|\.(?:exe|cmd|bat|com)$/, '') // npx takes a version behind the name
}

function inputOf(redirects: Redirect[]): string | undefined {
  return redirects.findLast(({ operator }) => operator.startsWith('<<'))?.target.text
}
