import {
  parse,
  type AndOr,
  type Command,
  type CommandNode,
  type PipelineNode,
  type Redirection,
  type Script,
} from 'unbash'
import { nestedContext, maxDepth, type ReadingContext } from './ReadingContext'
import { isProxyVariable } from './words/ShellScope'
import { expandText, expandWord, joinParts, type ShellState } from './words/expandWord'
import type { Redirect } from './words/ShellCommand'
import {
  emptyValue,
  plainWord,
  unknownValue,
  wordOf,
  type ShellValue,
  type ShellWord,
} from './words/ShellWord'

type Node = CommandNode | PipelineNode | AndOr
type Body = Pick<Script, 'commands'>

/** Analyzes the program calls that `ScriptReader` finds. */
export interface CallReader {
  /** Returns the output of the call. */
  readCall(words: readonly ShellWord[], redirects: Redirect[], around: ReadingContext): ShellValue
  stateOf(around: ReadingContext): ShellState
  textIn(file: ShellWord, around: ReadingContext): string | undefined
}

/** Analyzes a shell script in the order of its execution, and passes on each program call. */
export class ScriptReader {
  private readonly functions = new Map<string, Node | Body>()
  private readonly aliases = new Map<string, string>()

  constructor(private readonly calls: CallReader) {}

  /** Analyzes a script and returns its output. */
  read(text: string, around: ReadingContext): ShellValue {
    return this.readBody(parse(text), around)
  }

  /** Analyzes the call of a function and returns its output. Returns undefined if the script has no such function. */
  readFunction(name: string, args: readonly ShellWord[], around: ReadingContext): ShellValue | undefined {
    const body = this.functions.get(name)
    if (!body || around.depth > maxDepth) return undefined
    const scope = around.scope.fork(args)
    const printed = this.readPart(body, { ...around, scope, depth: around.depth + 1 })
    around.scope.mergeBranches([scope])
    return printed
  }

  setAlias(definition: string): void {
    const [, name, line] = /^([^=]+)=([^]*)$/.exec(definition) ?? []
    if (name && line) this.aliases.set(name, line)
  }

  readBody({ commands }: Body, around: ReadingContext): ShellValue {
    const printed = commands.map(({ command, background }) => {
      // In `cd web && npm start &`, the `cd` doesn't change the folder of the outer shell.
      const output = this.readNode(command, background ? nestedContext(around) : around)
      around.scope.allowFailure()
      return output
    })
    const told = printed.filter(({ text }) => text !== '')
    if (told.length < 2) return told[0] ?? emptyValue
    return {
      text: told.map(({ text }) => text).join('\n'),
      isPattern: told.some(({ isPattern }) => isPattern),
    }
  }

  private readPart(part: Node | Body, around: ReadingContext): ShellValue {
    return 'type' in part && part.type !== ('CompoundList' as string)
      ? this.readNode(part, around)
      : this.readBody(part as Body, around)
  }

  private readNode(node: Node, around: ReadingContext): ShellValue {
    switch (node.type) {
      case 'Command':
        return this.readCommand(node, around)
      case 'AndOr':
        return this.readAndOr(node, around)
      case 'Pipeline': {
        const [first, ...others] = node.commands
        if (others.length === 0) return first ? this.readNode(first, around) : emptyValue
        return node.commands.reduce<ShellValue | undefined>(
          (input, command) => this.readNode(command, { ...nestedContext(around), input }),
          around.input,
        )!
      }
      case 'Redirected': {
        const { redirects, input } = this.readRedirects(node.redirects, around)
        if (redirects.length > 0) this.calls.readCall([], redirects, around)
        return this.readNode(node.command, { ...around, input: input ?? around.input })
      }
      case 'Subshell':
        return this.readBody(node.body, nestedContext(around))
      case 'BraceGroup':
        return this.readBody(node.body, around)
      case 'Coproc':
        return this.readPart(node.body, nestedContext(around))
      case 'Function':
        this.functions.set(node.name.value, node.body)
        return emptyValue
      case 'If':
        this.readBody(node.clause, around)
        return this.readBranches(
          [node.then, ...node.elif.flatMap(({ clause, then }) => [clause, then]), node.else],
          around,
        )
      case 'Case':
        expandWord(node.word, this.calls.stateOf(around))
        return this.readBranches([undefined, ...node.items.map(({ body }) => body)], around)
      case 'For':
      case 'Select': {
        const memory = this.calls.stateOf(around)
        const items = node.wordlist?.flatMap((word) => expandWord(word, memory))
        around.scope.set(node.name.value, items ?? around.scope.args)
        return this.readBranches([undefined, node.body], around)
      }
      case 'While':
        this.readBody(node.clause, around)
        return this.readBranches([undefined, node.body], around)
      case 'ArithmeticFor':
        return this.readBranches([undefined, node.body], around)
      case 'TestCommand':
        for (const script of scriptsWithin(node)) this.readBody(script, nestedContext(around))
        return emptyValue
      case 'ArithmeticCommand':
        if (/\$\(|`/.test(node.body)) this.read(`: "${node.body}"`, nestedContext(around))
        return emptyValue
    }
  }

  /**
   * Analyzes alternative branches, such as those of an `if`. An undefined branch means that possibly none is
   * executed. Afterwards, any of them could have been executed.
   */
  private readBranches(bodies: readonly (Body | undefined)[], around: ReadingContext): ShellValue {
    const scopes = bodies.map(() => around.scope.fork())
    const printed = bodies.map((body, at) =>
      body ? this.readBody(body, { ...around, scope: scopes[at]! }) : emptyValue,
    )
    around.scope.mergeBranches(scopes)
    return printed.every(({ text }) => text === '') ? emptyValue : unknownValue
  }

  private readAndOr({ commands, operators }: AndOr, around: ReadingContext): ShellValue {
    const { scope } = around
    const printed = commands.map((command, at) => {
      if (operators[at - 1] !== '||') return this.readNode(command, around)
      const failed = scope.forkFailed()
      const output = this.readNode(command, { ...around, scope: failed })
      // After `cd web || exit`, the folder can only be "web".
      if (endsShell(command)) scope.assumeSuccess()
      else scope.mergeBranches([scope.fork(), failed])
      return output
    })
    return printed.findLast(({ text }) => text !== '') ?? emptyValue
  }

  private readCommand({ name, prefix, args, redirects: all }: Command, around: ReadingContext): ShellValue {
    const memory = this.calls.stateOf(around)
    for (const part of prefix) {
      if (part.type !== 'Assignment') continue
      const { value } = part
      const values =
        value.type === 'ArrayValue'
          ? value.elements.flatMap((word) => expandWord(word, memory))
          : expandText(value, memory)
      // Assignments before a program only apply to that program.
      if (!name || isProxyVariable(part.name)) around.scope.set(part.name, values)
      else if (/(?:PAGER|EDITOR|COMMAND|ASKPASS)$/.test(part.name))
        for (const { text } of values) this.read(text, nestedContext(around))
    }
    const { redirects, input = around.input } = this.readRedirects(all, around)
    const alias = name && this.aliases.get(name.text)
    if (alias !== undefined) {
      this.aliases.delete(name!.text) // an alias can contain its own name
      return this.read([alias, ...args.map(({ text }) => text)].join(' '), { ...around, input })
    }
    const words = args.flatMap((arg) => {
      if (arg.type === 'Word') return expandWord(arg, memory)
      const [value = emptyValue] = arg.value.type === 'Word' ? expandText(arg.value, memory) : [unknownValue]
      around.scope.set(arg.name, [value])
      return [wordOf({ ...value, text: `${arg.name}=${value.text}` }, arg.text)]
    })
    return this.calls.readCall([...(name ? expandWord(name, memory) : []), ...words], redirects, {
      ...around,
      input,
    })
  }

  private readRedirects(all: readonly Redirection[], around: ReadingContext) {
    const memory = this.calls.stateOf(around)
    const redirects: Redirect[] = []
    let input: ShellValue | undefined
    for (const redirect of all) {
      if (redirect.type === 'HereDoc') {
        const { text, parts } = redirect.body
        input = parts ? joinParts(parts, memory)[0] : { text, isPattern: false }
        continue
      }
      const target = (redirect.target && expandWord(redirect.target, memory)[0]) ?? plainWord('')
      if (redirect.type === 'HereString') {
        input = target
        continue
      }
      redirects.push({ operator: redirect.operator, target })
      if (redirect.operator !== '<') continue
      const text = target.text === '/dev/null' ? '' : this.calls.textIn(target, around)
      input = text === undefined ? unknownValue : { text, isPattern: false }
    }
    return { redirects, input }
  }
}

/** Returns the scripts in a condition, as in `[[ $(git status) ]]`. */
function scriptsWithin(node: object): Script[] {
  // These properties are getters, which `Object.values` doesn't return.
  const { script, parts } = node as { script?: Script; parts?: readonly object[] }
  const inner: unknown[] = [...Object.values(node), ...(parts ?? [])]
  return [
    ...(script ? [script] : []),
    ...inner.flatMap((part) => (typeof part === 'object' && part !== null ? scriptsWithin(part) : [])),
  ]
}

function endsShell(node: Node): boolean {
  if (node.type === 'BraceGroup') return node.body.commands.some(({ command }) => endsShell(command))
  return node.type === 'Command' && /^(?:exit|return|break|continue)$/.test(node.name?.value ?? '')
}
