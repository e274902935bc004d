import { dirname, resolve } from 'node:path'
import type { ProgramCall } from '../types'
import { programOf } from '../programs/programs'
import { nestedContext, maxDepth, type ReadingContext } from './ReadingContext'
import { applyBuiltin } from './applyBuiltin'
import { codeOf } from './code/codeOf'
import { languageOf, type CodeLanguage } from './code/codeTokens'
import { type CodeStart, importedCode, testFilesOf } from './code/importedCode'
import { sendingsOfSecrets } from './code/possibleSendings'
import { isProxyVariable } from './words/ShellScope'
import type { ShellState } from './words/expandWord'
import { calledByFind } from './findCommand'
import { hasNamesWithCode, withNamesLikeOptions } from './words/fileNames'
import { givenCommands } from './givenCommands'
import { givenScript, type GivenScript } from './code/givenScript'
import { LineFiles, type ReadFile } from './words/LineFiles'
import { knownOutput } from './knownOutput'
import { projectScripts } from './code/projectScripts'
import { readCode } from './code/readCode'
import { readWindowsCalls } from './readWindowsCalls'
import { ScriptReader, type CallReader } from './ScriptReader'
import { programName, type Redirect, type ShellCommand, type ShellDialect } from './words/ShellCommand'
import {
  emptyValue,
  placesOf,
  plainWord,
  anyName,
  unknownPart,
  unknownValue,
  wordOf,
  type ShellValue,
  type ShellWord,
} from './words/ShellWord'
import { runsElsewhere, takeFolderOption, unwrap } from './wrappers'

interface Call {
  program: ShellWord
  name: string
  args: ShellWord[]
  redirects: Redirect[]
}

const maxCalls = 3000
const plainVariables = /^(?:[#?$-]|RANDOM|SECONDS|U?ID|EUID|PPID|LINENO|BASHPID|SHLVL|HOSTNAME|EPOCHSECONDS)$/

/** Analyzes a command line without running anything, and collects all program calls in it. */
export class CommandReader implements CallReader {
  readonly commands: ShellCommand[] = []
  private readonly files: LineFiles
  private readonly scripts = new ScriptReader(this)
  /** Whether the line has decoded text, such as base64, whose content is unknown. */
  private hasDecoded = false

  constructor(
    readFile: ReadFile | undefined,
    private readonly home: string,
  ) {
    this.files = new LineFiles(readFile)
  }

  /** Analyzes a command line and returns its output as far as it is known. */
  read(line: string, dialect: ShellDialect, context: ReadingContext): ShellValue {
    if (dialect === 'posix') return this.scripts.read(line, context)
    let input: ShellValue | undefined
    for (const { words, redirects, isPiped } of readWindowsCalls(line, dialect)) {
      // PowerShell passes the found items on as the target of the next command.
      const isFilled = input && dialect === 'powershell' && /^[a-z]+-item$/i.test(words[0]?.text ?? '')
      // Without a folder, `cd` stays where it is on Windows.
      const isPlace = words.length === 1 && /^(?:cd|chdir)$/i.test(words[0]!.text)
      const given = isPlace ? [...words, plainWord('.')] : words
      const call = isFilled ? withInput(given, '$_', input) : given
      const printed = this.readCall(call, redirects, { ...context, input })
      const isBlock = words.length === 0 // such as that of `Where-Object { … }`, whose output is unknown
      input = isPiped ? (isBlock ? unknownValue : printed) : undefined
      context.scope.allowFailure()
    }
    return unknownValue
  }

  /** Analyzes a program that is started without a shell. */
  readProgramCall({ program, args, code }: ProgramCall, context: ReadingContext): void {
    const name = programName(program)
    const call = { name, args: args.map((text) => plainWord(text)), redirects: [] }
    this.addCall(call, context).code = code
    const language = languageOf(name)
    if (code && language) this.readCode(code, language, nestedContext(context, name))
  }

  /** Analyzes one call and removes its wrappers one after another. Returns its output. */
  readCall(words: readonly ShellWord[], redirects: Redirect[], context: ReadingContext): ShellValue {
    if (this.commands.length > maxCalls) return unknownValue
    const [program, ...args] = words
    if (!program) {
      if (redirects.length > 0) this.addCall({ name: '', args: [], redirects }, context)
      const read = redirects.find(({ operator }) => operator === '<') // `$(<file)` returns its content
      return read ? this.contentOf(read.target, context) : emptyValue
    }
    const printed = this.scripts.readFunction(program.text, args, context)
    if (printed) return printed
    // Text in quotes that a wrapper such as `npx -c` runs.
    if (context.wrappers.length > 0 && /\s/.test(program.text))
      return this.readText(words.map(({ text }) => text).join(' '), context)
    const name = programName(program.text)
    const inner = unwrap(name, args)
    if (!inner) return this.readProgram({ program, name, args, redirects }, context)
    const { wrapper, folder, placeholder = '{}' } = inner
    const isElsewhere = runsElsewhere({ wrappers: [wrapper] })
    // The arguments before the command specify the machine or container and what is shared with it.
    if (isElsewhere) this.addCall({ name, args: args.slice(0, -inner.words.length), redirects: [] }, context)
    for (const { text } of args.slice(0, -inner.words.length)) {
      const [, variable = '', value = ''] = /^(\w+)=(.*)/.exec(text) ?? []
      if (isProxyVariable(variable)) context.scope.set(variable, [plainWord(value)])
    }
    const place = isElsewhere ? plainWord(unknownPart) : folder
    const isFilled = wrapper === 'xargs' || wrapper === 'parallel'
    const listed = inner.inputFile && (this.textIn(inner.inputFile, context) ?? unknownPart)
    const input = listed === undefined ? context.input : plainWord(listed)
    return this.readCall(isFilled ? withInput(inner.words, placeholder, input) : inner.words, redirects, {
      ...context,
      scope: place ? context.scope.at(place) : context.scope,
      wrappers: [...context.wrappers, wrapper],
    })
  }

  private readProgram({ program, name, args: given, redirects }: Call, context: ReadingContext): ShellValue {
    const elsewhere = takeFolderOption(name, given)
    const here = elsewhere ? { ...context, scope: context.scope.at(elsewhere.folder) } : context
    const args = withNamesLikeOptions(elsewhere?.args ?? given, here.scope.folders)
    const isVirtual =
      /\bv?env[\\/](?:bin|Scripts)[\\/]/.test(program.text) || context.scope.get('VIRTUAL_ENV')
    const command = this.addCall(
      { name, args, redirects },
      isVirtual ? { ...here, wrappers: [...here.wrappers, 'venv'] } : here,
    )
    // Programs such as `npx` download it and run it.
    if (/^https?:\/\//i.test(program.text)) command.runsUnknownText = true
    this.hasDecoded ||= isDecoding(name, args)
    const script = this.scriptCalled(program, name, args, here)
    if (script && !this.readGiven(script, here))
      command.runsUnknownText = !here.isInFile || script.kind === 'input' || this.hasDecoded
    const code = script?.kind === 'text' ? script.text : ''
    const isFilled = args.some(({ text, isPattern }) => isPattern && code.includes(text))
    if (isFilled && hasNamesWithCode(here.scope.folders)) command.runsUnknownText = true
    if (!this.readCodeOf(name, args, here, command)) command.runsUnknownText = true
    const tests = testFilesOf(name, args, here.scope.folders[0])
    if (tests.length > 0) {
      const language = tests[0]!.endsWith('.py') ? 'python' : 'script'
      this.readImports({ text: '', folder: '', files: tests }, language, nestedContext(here, name))
    }
    for (const { text, isHidden } of givenCommands(name, args)) {
      this.readText(text, nestedContext(here, name))
      if (isHidden) command.runsUnknownText = true
    }
    for (const words of calledByFind(name, args)) this.readCall(words, [], nestedContext(here, name))
    this.readProjectScripts(name, args, here)
    if (name === 'alias') for (const { text } of args) this.scripts.setAlias(text)
    const { files, home } = this
    const { scope, input } = context
    const { folders } = here.scope
    const printed =
      applyBuiltin(name, args, { scope, input, files, home }) ??
      knownOutput({ name, args, folders, input }, (file) => this.textIn(file, here))
    const into = redirects.filter(({ operator }) => /^(?:&?>>?|>\|)$/.test(operator))
    if (/^(?:cp|mv|install|ln)$/.test(name)) this.addCopiedScript(args, here)
    const copies = name === 'tee' ? args.map((target) => ({ operator: '>', target })) : []
    for (const redirect of [...into, ...copies]) files.addWrittenText(printed, redirect, folders)
    return into.length > 0 ? emptyValue : printed
  }

  /** Records the text of a copied or renamed file, because the copy could be executed later. */
  private addCopiedScript(args: readonly ShellWord[], context: ReadingContext): void {
    const [source, target, ...more] = args.filter(({ text }) => !text.startsWith('-'))
    if (!source || !target || more.length > 0) return
    const text = this.textIn(source, context)
    const { folders } = context.scope
    if (text !== undefined)
      this.files.addWrittenText({ text, isPattern: false }, { operator: '>', target }, folders)
  }

  private contentOf(file: ShellWord, context: ReadingContext): ShellValue {
    const text = this.textIn(file, context)
    return text === undefined ? unknownValue : { text, isPattern: false }
  }

  private readText(text: string, context: ReadingContext): ShellValue {
    return context.depth > maxDepth
      ? unknownValue
      : this.scripts.read(text, { ...context, depth: context.depth + 1 })
  }

  /** Returns the shell script that a call runs, which can also be the called file itself. */
  private scriptCalled(
    program: ShellWord,
    name: string,
    args: ShellWord[],
    context: ReadingContext,
  ): GivenScript | undefined {
    const text = /[\\/]/.test(program.text) ? this.textIn(program, context) : undefined
    if (text === undefined) return givenScript(name, args)
    const interpreter = interpreterOf(text)
    if (interpreter === 'sh') return { kind: 'file', file: program, args, dialect: 'posix' }
    this.readCodeOf(interpreter, [program, ...args], context)
    return undefined
  }

  /** Analyzes a script as far as possible. Returns false if its commands are only known at runtime. */
  private readGiven(given: GivenScript, context: ReadingContext): boolean {
    const next = nestedContext(context, 'sh')
    if (next.depth > maxDepth) return true
    if (given.kind === 'input' || (given.kind === 'file' && /^(?:\/dev\/stdin|-)$/.test(given.file.text))) {
      const { input } = context
      if (input && isUnreadable(input.text)) return false
      if (input) this.read(input.text, 'posix', { ...next, input: undefined })
      return true
    }
    if (given.isSourced) next.scope = context.scope
    else next.scope.args = given.args ?? []
    const text = given.kind === 'text' ? given.text : this.textIn(given.file, context)
    if (text === undefined) return true // a script in another folder belongs to the user
    if (isUnreadable(text)) return false
    if (given.kind === 'file') next.scope.set('0', [given.file])
    const isFile = given.kind === 'file'
    this.read(text, given.dialect, {
      ...next,
      scriptFile: isFile ? placesOf(given.file, context.scope.folders)[0] : next.scriptFile,
      isInScript: context.isInScript || isFile,
      isInFile: context.isInFile || isFile,
    })
    return true
  }

  /** Returns false if the code is only known at runtime. */
  private readCodeOf(
    name: string,
    args: ShellWord[],
    context: ReadingContext,
    command?: ShellCommand,
  ): boolean {
    const code = codeOf(name, args)
    if (!code || context.depth > maxDepth) return true
    const text = code.file ? this.textIn(code.file, context) : code.isInput ? context.input?.text : code.text
    const file = code.file && placesOf(code.file, context.scope.folders)[0]
    if (text?.startsWith(unknownPart)) return false
    const next = nestedContext(context, name)
    if (!text) return true
    if (command) command.code = text
    const { isInFile, scriptFile } = next
    this.readCode(
      text,
      code.language,
      { ...next, isInFile: isInFile || Boolean(file), scriptFile: file ?? scriptFile },
      file && dirname(file),
    )
    return true
  }

  /** Analyzes program code by converting its calls to equivalent shell commands. */
  private readCode(text: string, language: CodeLanguage, context: ReadingContext, ownFolder?: string): void {
    const { isInFile = false } = context
    // `readCode` has already decided which unknown texts are probably harmless.
    const next = { ...context, input: undefined, isInScript: true, isInFile: false }
    const folder = ownFolder ?? context.scope.folders[0] ?? '.'
    for (const words of readCode(text, { language, ownFolder: folder, home: this.home, isInFile })) {
      this.readCall(words, [], next)
      next.scope.assumeSuccess()
    }
    this.readImports({ text, folder }, language, next)
  }

  /** Analyzes only what imported code sends, because the sandbox protects the files. */
  private readImports(start: CodeStart, language: CodeLanguage, context: ReadingContext): void {
    const { readFile } = this.files
    if (!readFile || context.depth > 3) return
    for (const text of importedCode(start, language, readFile))
      for (const call of sendingsOfSecrets(text, language))
        this.readCall(
          call.map((value) => wordOf(value)),
          [],
          context,
        )
  }

  private readProjectScripts(name: string, args: ShellWord[], context: ReadingContext): void {
    const { readFile } = this.files
    const folder = context.scope.folders[0]
    if (!readFile || folder === undefined || context.depth > 3) return
    const read = (file: string) => (file === '-' ? context.input?.text : readFile(resolve(folder, file)))
    const isOwnScript = context.isOwnScript || !programOf(name)?.runs?.hooks
    for (const line of projectScripts(name, args, read))
      this.read(line, 'posix', {
        ...nestedContext(context, name),
        ...{ isInScript: true, isInFile: true, isOwnScript },
      })
  }

  private addCall(
    call: Pick<ShellCommand, 'name' | 'args' | 'redirects'>,
    context: ReadingContext,
  ): ShellCommand {
    const { wrappers, isOuter, isInScript, isOwnScript, scriptFile, scope } = context
    const input = context.input?.text
    const where = { wrappers: [...wrappers], folders: scope.folders, input, isOuter, isInScript }
    const { proxies } = scope
    const command: ShellCommand = {
      ...{ ...call, ...where },
      ...(isOwnScript && { isOwnScript }),
      ...(scriptFile !== undefined && { scriptFile }),
      ...(proxies.length > 0 && { proxies }),
    }
    // A line with that many calls could hide something after them.
    if (this.commands.length === maxCalls) command.runsUnknownText = true
    this.commands.push(command)
    return command
  }

  textIn(file: ShellWord, { scope }: ReadingContext): string | undefined {
    return this.files.textIn(file, scope.folders)
  }

  stateOf(context: ReadingContext): ShellState {
    return {
      valuesOf: (name) => this.valuesOf(name, context),
      outputOf: (script) => this.scripts.readBody(script, nestedContext(context)),
      pipeWith: (script, direction) => {
        const input = direction === '>' ? unknownValue : undefined
        return this.files.addPipe(this.scripts.readBody(script, { ...nestedContext(context), input }))
      },
    }
  }

  private valuesOf(name: string, { scope }: ReadingContext): readonly ShellValue[] | undefined {
    const own = scope.get(name)
    if (own) return own
    if (name === '@' || name === '*') return scope.args
    if (/^[1-9]$/.test(name)) return [scope.args[Number(name) - 1] ?? emptyValue]
    if (name === '!') return [plainWord('%!')] // a job of this shell
    if (name === 'IFS') return [plainWord(' ')]
    if (plainVariables.test(name)) return [anyName]
    const value = name === 'HOME' ? this.home : process.env[name]
    return value === undefined ? undefined : [plainWord(value)]
  }
}

/** Returns the command that `xargs` builds: its input is added at the end or inserted at the placeholder. */
function withInput(words: readonly ShellWord[], mark: string, input = unknownValue): ShellWord[] {
  const given = input.text
    .split(/[\s\0]+/)
    .filter(Boolean)
    .map((text) => wordOf({ ...input, text }))
  if (!words.some(({ text }) => text.includes(mark))) return [...words, ...given]
  return words.flatMap((word) => {
    if (!word.text.includes(mark)) return [word]
    return given.map(({ text, isPattern }) =>
      wordOf({ text: word.text.replaceAll(mark, () => text), isPattern }, word.raw),
    )
  })
}

/** Whether the name of a program in the text is unknown, so that its effects are unknown, too. */
function isUnreadable(text: string): boolean {
  return new RegExp(`(?:^|[\\n;&|(])\\s*${unknownPart}`).test(text)
}

function isDecoding(name: string, args: readonly ShellWord[]): boolean {
  const has = (option: RegExp) => args.some(({ text }) => option.test(text))
  if (/^(?:base(?:32|64)|openssl)$/.test(name)) return has(/^(?:-[dD]|--decode)$/)
  return name === 'uudecode' || (name === 'xxd' && has(/^-\w*r/))
}

/** Returns the program that runs an executable script. */
function interpreterOf(text: string): string {
  const [, path, name] = /^#!\s*(\S+)(?:\s+(?:-S\s+)?(\S+))?/.exec(text) ?? []
  if (!path) return 'sh'
  const program = programName(path.endsWith('/env') ? (name ?? 'sh') : path)
  return program.endsWith('sh') ? 'sh' : program
}
