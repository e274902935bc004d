import { resolve } from 'node:path'
import {
  parse,
  type CommandNode,
  type PipelineNode,
  type AndOr,
  type Redirection,
  type Script,
  type Command,
} from 'unbash'
import { isFolder } from '../../../base/files/fileEntry'
import { expandText, expandWord, joinParts, type ShellMemory } from './expandWord'
import { calledByFind } from './findCommand'
import { givenScript, type GivenScript } from './givenScript'
import { printedBy } from './printedBy'
import { projectScripts } from './projectScripts'
import { readWindowsCalls } from './readWindowsCalls'
import { programName, type Redirect, type ShellCommand, type ShellDialect } from './ShellCommand'
import type { ShellScope } from './ShellScope'
import {
  placesOf,
  plainWord,
  someName,
  unknownPart,
  unknownValue,
  wordOf,
  type ShellValue,
  type ShellWord,
} from './ShellWord'
import { remoteWrappers, takeFolderOption, unwrap } from './wrappers'

/** Answers the text of a script that may be read; undefined for any other file. */
export type ReadFile = (path: string) => string | undefined

interface Around {
  scope: ShellScope
  wrappers: readonly string[]
  input?: ShellValue
  isOuter: boolean
  /** How many scripts, functions and the like lie around it. */
  depth: number
}

type Node = CommandNode | PipelineNode | AndOr

const mostCommands = 3000
const mostDepth = 12
const nothing: ShellValue = { text: '', isPattern: false }
const plainVariables = /^(?:[#?$-]|RANDOM|SECONDS|U?ID|EUID|PPID|LINENO|BASHPID|SHLVL|HOSTNAME|EPOCHSECONDS)$/

/** Goes through a line as its shell does, without running anything, and notes each program that it would start. */
export class CommandReader {
  readonly commands: ShellCommand[] = []
  /** What the line itself writes into files, by their paths. */
  private readonly texts = new Map<string, string>()
  private readonly madeFolders = new Set<string>()
  private readonly functions = new Map<string, Node>()
  private readonly aliases = new Map<string, string>()

  constructor(
    private readonly readFile: ReadFile | undefined,
    private readonly home: string,
  ) {}

  /** Answers what the line prints. */
  read(line: string, dialect: ShellDialect, around: Around): ShellValue {
    if (dialect === 'posix') return this.readScript(parse(line), around)
    let printed: ShellValue | undefined
    for (const { words, redirects, isPiped } of readWindowsCalls(line, dialect)) {
      const output = this.readCall(words, redirects, { ...around, input: printed })
      printed = isPiped ? output : undefined
      around.scope.settle()
    }
    return unknownValue
  }

  private readScript({ commands }: Pick<Script, 'commands'>, around: Around): ShellValue {
    const printed = commands.map(({ command, background }) => {
      // `cd web && npm start &` leaves the shell where it was.
      const output = this.readNode(command, background ? inside(around) : around)
      around.scope.settle()
      return output
    })
    const told = printed.filter(({ text }) => text !== '')
    if (told.length < 2) return told[0] ?? nothing
    return {
      text: told.map(({ text }) => text).join('\n'),
      isPattern: told.some(({ isPattern }) => isPattern),
    }
  }

  private readNode(node: Node, around: Around): ShellValue {
    const { scope } = around
    switch (node.type) {
      case 'Command':
        return this.readCommand(node, around)
      case 'AndOr':
        return this.readAndOr(node, around)
      case 'Pipeline': {
        if (node.commands.length === 1) return this.readNode(node.commands[0]!, around)
        let { input } = around
        for (const command of node.commands) input = this.readNode(command, { ...inside(around), input })
        return input ?? nothing
      }
      case 'Redirected': {
        const { redirects, input } = this.readRedirects(node.redirects, around)
        if (redirects.length > 0) this.note({ name: '', args: [], redirects }, around)
        return this.readNode(node.command, { ...around, input: input ?? around.input })
      }
      case 'Subshell':
        return this.readScript(node.body, inside(around))
      case 'BraceGroup':
        return this.readScript(node.body, around)
      case 'Coproc':
        return this.readBody(node.body, inside(around))
      case 'Function':
        this.functions.set(node.name.value, node.body as Node)
        return nothing
      case 'If': {
        this.readScript(node.clause, around)
        const bodies = [node.then, ...node.elif.flatMap(({ clause, then }) => [clause, then]), node.else]
        return this.readBranches(bodies, around)
      }
      case 'Case':
        expandWord(node.word, this.memory(around))
        return this.readBranches([undefined, ...node.items.map(({ body }) => body)], around)
      case 'For':
      case 'Select': {
        const items = node.wordlist?.flatMap((word) => expandWord(word, this.memory(around)))
        scope.set(node.name.value, items ?? scope.args)
        return this.readBranches([undefined, node.body], around)
      }
      case 'While':
        this.readScript(node.clause, around)
        return this.readBranches([undefined, node.body], around)
      case 'ArithmeticFor':
        return this.readBranches([undefined, node.body], around)
      case 'TestCommand':
      case 'ArithmeticCommand':
        return nothing
    }
  }

  private readBody(body: Node | Pick<Script, 'commands'>, around: Around): ShellValue {
    return 'commands' in body && !('operators' in body)
      ? this.readScript(body, around)
      : this.readNode(body as Node, around)
  }

  /** One of them runs, or none where one is missing; afterwards it may have been any. */
  private readBranches(
    bodies: readonly (Pick<Script, 'commands'> | undefined)[],
    around: Around,
  ): ShellValue {
    const scopes = bodies.map(() => around.scope.fork())
    const printed = bodies.map((body, at) =>
      body ? this.readScript(body, { ...around, scope: scopes[at]! }) : nothing,
    )
    around.scope.join(scopes)
    return printed.every(({ text }) => text === '') ? nothing : unknownValue
  }

  private readAndOr({ commands, operators }: AndOr, around: Around): ShellValue {
    const { scope } = around
    const printed = commands.map((command, at) => {
      if (operators[at - 1] !== '||') return this.readNode(command, around)
      const failed = scope.forkFailed()
      const output = this.readNode(command, { ...around, scope: failed })
      // `cd web || exit` goes on in "web" alone.
      if (endsShell(command)) scope.forgetFailure()
      else scope.join([scope.fork(), failed])
      return output
    })
    return printed.findLast(({ text }) => text !== '') ?? nothing
  }

  private readCommand(command: Command, around: Around): ShellValue {
    const memory = this.memory(around)
    for (const part of command.prefix) {
      if (part.type !== 'Assignment') continue
      const { name, value } = part
      const values =
        value.type === 'ArrayValue'
          ? value.elements.flatMap((word) => expandWord(word, memory))
          : expandText(value, memory)
      // Before a program they are its own.
      if (!command.name) around.scope.set(name, values)
    }
    const { redirects, input } = this.readRedirects(command.redirects, around)
    const given = { ...around, input: input ?? around.input }
    const alias = command.name && this.aliases.get(command.name.text)
    if (alias !== undefined) {
      this.aliases.delete(command.name!.text) // it may name itself
      const line = [alias, ...command.args.map(({ text }) => text)].join(' ')
      return this.read(line, 'posix', given)
    }
    const words = command.name ? expandWord(command.name, memory) : []
    for (const word of command.args) {
      if (word.type === 'Word') words.push(...expandWord(word, memory))
      else {
        const values = word.value.type === 'Word' ? expandText(word.value, memory) : [unknownValue]
        around.scope.set(word.name, values)
        words.push(wordOf({ ...values[0]!, text: `${word.name}=${values[0]!.text}` }, word.text))
      }
    }
    return this.readCall(words, redirects, given)
  }

  private readRedirects(all: readonly Redirection[], around: Around) {
    const memory = this.memory(around)
    const redirects: Redirect[] = []
    let input: ShellValue | undefined
    for (const redirect of all) {
      if (redirect.type === 'HereDoc') {
        const { text, parts } = redirect.body
        input = parts ? joinParts(parts, memory)[0] : { text, isPattern: false }
      } else if (redirect.target) {
        const target = expandWord(redirect.target, memory)[0] ?? plainWord('')
        if (redirect.type === 'HereString') input = target
        else if (redirect.operator === '<') input = this.valueIn(target, around)
        else redirects.push({ operator: redirect.operator, target })
      }
    }
    return { redirects, input }
  }

  private valueIn(file: ShellWord, around: Around): ShellValue {
    const text = this.textIn(file, around)
    return text === undefined ? unknownValue : { text, isPattern: false }
  }

  /** One call, whose wrappers are taken off one by one. */
  private readCall(words: readonly ShellWord[], redirects: Redirect[], around: Around): ShellValue {
    const [program, ...args] = words
    if (!program) {
      if (redirects.length > 0) this.note({ name: '', args: [], redirects }, around)
      return nothing
    }
    const body = this.functions.get(program.text)
    if (body && around.depth < mostDepth) {
      const scope = around.scope.fork(args)
      const printed = this.readBody(body, { ...around, scope, depth: around.depth + 1 })
      around.scope.join([scope])
      return printed
    }
    // What a wrapper such as `npx -c` is given in quotes.
    if (around.wrappers.length > 0 && /\s/.test(program.text))
      return this.read(words.map(({ text }) => text).join(' '), 'posix', {
        ...around,
        depth: around.depth + 1,
      })
    const name = programName(program.text)
    const inner = unwrap(name, args)
    if (inner) {
      const { wrapper, folder, placeholder = '{}' } = inner
      const scope = remoteWrappers.has(wrapper)
        ? around.scope.at(plainWord(unknownPart))
        : around.scope.at(folder)
      const wrappers = [...around.wrappers, wrapper]
      const isFilled = wrapper === 'xargs' || wrapper === 'parallel'
      const called = isFilled ? withInput(inner.words, placeholder, around.input) : inner.words
      return this.readCall(called, redirects, {
        ...around,
        scope: folder || remoteWrappers.has(wrapper) ? scope : around.scope,
        wrappers,
      })
    }
    return this.readProgram({ program, name, args, redirects }, around)
  }

  private readProgram(call: ProgramCall, around: Around): ShellValue {
    const { name, redirects, program } = call
    const elsewhere = takeFolderOption(name, call.args)
    const args = elsewhere?.args ?? call.args
    const scope = elsewhere ? around.scope.at(elsewhere.folder) : around.scope
    const here = { ...around, scope }
    const own = /[\\/]/.test(program.text) ? this.textIn(program, here) : undefined
    const interpreter = own && interpreterOf(own)
    const given: GivenScript | undefined =
      interpreter === 'sh' ? { kind: 'file', file: program, args } : givenScript(name, args)
    const operand = args.find(({ text }) => !text.startsWith('-'))
    const script =
      interpreter && interpreter !== 'sh' ? own : operand && !given ? this.textIn(operand, here) : undefined
    const command = this.note(
      {
        name: interpreter && interpreter !== 'sh' ? interpreter : name,
        args,
        redirects,
        script,
        input: around.input?.text,
      },
      here,
    )
    if (given && !this.readGiven(given, here) && command) command.runsUnknownText = true
    if (name === 'find') for (const words of calledByFind(args)) this.readCall(words, [], inside(here, name))
    this.readProjectScripts(name, args, here)
    const printed =
      this.carryOut(name, args, around) ??
      printedBy({ name, args, folders: scope.folders, input: around.input })
    return this.keepPrinted(printed, name === 'tee' ? args : [], redirects, here)
  }

  /** The shell's own commands change what it knows. */
  private carryOut(name: string, args: ShellWord[], around: Around): ShellValue | undefined {
    const { scope } = around
    const operands = args.filter(({ text }) => text === '-' || !/^-|^\/d$/i.test(text))
    switch (name) {
      case 'cd':
      case 'chdir':
      case 'pushd':
      case 'set-location':
        if (name === 'pushd' && operands.length === 0) return nothing
        scope.change(
          operands.length > 0 ? operands : [plainWord(this.home, '~')],
          (path) => this.madeFolders.has(path) || isFolder(path),
        )
        return nothing
      case 'popd':
        scope.change([plainWord('-')], () => true)
        return nothing
      case 'eval':
        return this.read(args.map(({ text }) => text).join(' '), 'posix', {
          ...around,
          depth: around.depth + 1,
        })
      case 'set':
        if (args.some(({ text }) => text === '--'))
          scope.args = args.slice(args.findIndex(({ text }) => text === '--') + 1)
        return nothing
      case 'shift':
        scope.args = scope.args.slice(1)
        return nothing
      case 'read':
      case 'mapfile':
      case 'readarray':
        for (const { text } of operands) scope.set(text, [around.input ?? unknownValue])
        return nothing
      case 'alias':
        for (const { text } of args) {
          const [, name, line] = /^([^=]+)=([^]*)$/.exec(text) ?? []
          if (name && line) this.aliases.set(name, line)
        }
        return nothing
      case 'mkdir':
        for (const word of operands)
          for (const place of placesOf(word, scope.folders)) this.madeFolders.add(place)
        return nothing
      case 'git':
        if (args[0]?.text === 'clone')
          for (const place of placesOf(clonedTo(operands), scope.folders)) this.madeFolders.add(place)
        return undefined
      default:
        return undefined
    }
  }

  /** Follows a script as far as it can be read; answers false when only the running shell can. */
  private readGiven(given: GivenScript, around: Around): boolean {
    const next = inside(around, 'sh')
    if (next.depth > mostDepth) return true
    if (given.kind === 'input') {
      const { input } = around
      if (!input) return true // a terminal, which nobody writes to
      if (isUnreadable(input.text)) return false
      this.read(input.text, 'posix', { ...next, input: undefined })
      return true
    }
    const scope = next.scope.fork(given.args)
    if (given.kind === 'text') {
      if (isUnreadable(given.text)) return false
      this.read(given.text, given.dialect, { ...next, scope })
      return true
    }
    if (given.file.text === '/dev/stdin' || given.file.text === '-')
      return this.readGiven({ kind: 'input' }, around)
    const text = this.textIn(given.file, around)
    if (text === undefined) return !given.file.text.startsWith('/dev/fd/')
    if (isUnreadable(text)) return false
    scope.set('0', [given.file])
    this.read(text, 'posix', { ...next, scope: given.file.text.endsWith('.env') ? around.scope : scope })
    return true
  }

  private readProjectScripts(name: string, args: ShellWord[], around: Around): void {
    const { readFile } = this
    const folder = around.scope.folders[0]
    if (!readFile || folder === undefined || around.depth > 3) return
    for (const line of projectScripts(name, args, (file) =>
      file === '-' ? around.input?.text : readFile(resolve(folder, file)),
    ))
      this.read(line, 'posix', inside(around, name))
  }

  private note(
    call: Partial<ShellCommand> & Pick<ShellCommand, 'name' | 'args' | 'redirects'>,
    around: Around,
  ) {
    const { wrappers, isOuter, scope } = around
    const command: ShellCommand = { ...call, wrappers: [...wrappers], isOuter, folders: scope.folders }
    if (this.commands.length < mostCommands) this.commands.push(command)
    return command
  }

  /** What is printed into a file may be run from there. */
  private keepPrinted(
    printed: ShellValue,
    files: readonly ShellWord[],
    redirects: Redirect[],
    around: Around,
  ): ShellValue {
    const into = redirects.filter(({ operator }) => /^(?:&?>>?|>\|)$/.test(operator))
    for (const { operator, target } of [...into, ...files.map((target) => ({ operator: '>', target }))])
      for (const place of placesOf(target, around.scope.folders)) {
        const before = operator === '>>' ? this.textIn(target, around) : undefined
        this.texts.set(place, [before, printed.text].filter(Boolean).join('\n'))
      }
    return into.length > 0 ? nothing : printed
  }

  private textIn(file: ShellWord, { scope }: Around): string | undefined {
    for (const place of placesOf(file, scope.folders)) {
      const text = this.texts.get(place) ?? this.readFile?.(place)
      if (text !== undefined) return text
    }
    return undefined
  }

  private memory(around: Around): ShellMemory {
    return {
      valuesOf: (name) => this.valuesOf(name, around),
      outputOf: (script) => this.readScript(script, inside(around)),
      pipeWith: (script, direction) => {
        const printed = this.readScript(
          script,
          inside({ ...around, input: direction === '>' ? unknownValue : undefined }),
        )
        const pipe = `/dev/fd/${63 + this.texts.size}`
        this.texts.set(pipe, printed.text)
        return pipe
      },
    }
  }

  private valuesOf(name: string, { scope }: Around): readonly ShellValue[] | undefined {
    const own = scope.get(name)
    if (own) return own
    if (name === '@' || name === '*') return scope.args
    if (/^[1-9]$/.test(name)) return [scope.args[Number(name) - 1] ?? nothing]
    if (name === '!') return [plainWord('%!')] // a job of this shell
    if (name === 'IFS') return [plainWord(' ')]
    if (plainVariables.test(name)) return [someName]
    const value = name === 'HOME' ? this.home : process.env[name]
    return value === undefined ? undefined : [plainWord(value)]
  }
}

interface ProgramCall {
  program: ShellWord
  name: string
  args: ShellWord[]
  redirects: Redirect[]
}

function inside(around: Around, wrapper?: string): Around {
  const { wrappers, scope, depth } = around
  return {
    ...around,
    scope: scope.fork(),
    wrappers: wrapper === undefined ? wrappers : [...wrappers, wrapper],
    isOuter: false,
    depth: wrapper === undefined ? depth : depth + 1,
  }
}

/** `xargs` puts what it reads behind the command, or where its mark stands. */
function withInput(words: readonly ShellWord[], mark: string, input: ShellValue = unknownValue): ShellWord[] {
  const given = input.text
    .split(/[\s\0]+/)
    .filter(Boolean)
    .map((text) => wordOf({ ...input, text }))
  const isMarked = words.some(({ text }) => text.includes(mark))
  if (!isMarked) return [...words, ...given]
  return words.flatMap((word) =>
    word.text.includes(mark)
      ? given.map((value) =>
          wordOf({ text: word.text.replaceAll(mark, () => value.text), isPattern: value.isPattern }),
        )
      : [word],
  )
}

function endsShell(node: Node): boolean {
  if (node.type === 'BraceGroup') return node.body.commands.some(({ command }) => endsShell(command))
  return node.type === 'Command' && /^(?:exit|return|break|continue)$/.test(node.name?.value ?? '')
}

/** Nobody can tell what a text runs when the name of a program is missing in it. */
function isUnreadable(text: string): boolean {
  return new RegExp(`(?:^|[\\n;&|(])\\s*${unknownPart}`).test(text)
}

/** What runs a script that is called by its own name; nothing for a program. */
function interpreterOf(text: string): string | undefined {
  const [, path, name] = /^#!\s*(\S+)(?:\s+(?:-S\s+)?(\S+))?/.exec(text) ?? []
  if (!path) return 'sh'
  const program = programName(path.endsWith('/env') ? (name ?? 'sh') : path)
  return /sh$/.test(program) ? 'sh' : program
}

function clonedTo([, from, to]: readonly ShellWord[]): ShellWord {
  return to ?? plainWord(from?.text.replace(/^.*[/:]|\.git$/g, '') ?? '')
}
