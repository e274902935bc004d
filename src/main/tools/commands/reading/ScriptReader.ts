import {
  parse,
  type AndOr,
  type Command,
  type CommandNode,
  type PipelineNode,
  type Redirection,
  type Script,
} from 'unbash'
import { inside, mostDepth, type Around } from './Around'
import { isProxyVariable } from './words/ShellScope'
import { expandText, expandWord, joinParts, type ShellMemory } from './words/expandWord'
import type { Redirect } from './words/ShellCommand'
import { nothing, plainWord, unknownValue, wordOf, type ShellValue, type ShellWord } from './words/ShellWord'

type Node = CommandNode | PipelineNode | AndOr
type Body = Pick<Script, 'commands'>

/** Knows programs and files. */
export interface CallReader {
  /** Answers what the call prints. */
  readCall(words: readonly ShellWord[], redirects: Redirect[], around: Around): ShellValue
  memoryOf(around: Around): ShellMemory
  textIn(file: ShellWord, around: Around): string | undefined
}

/** Goes through a shell script in the order in which its shell would, and hands on each call. */
export class ScriptReader {
  private readonly functions = new Map<string, Node | Body>()
  private readonly aliases = new Map<string, string>()

  constructor(private readonly calls: CallReader) {}

  /** Answers what the script prints. */
  read(text: string, around: Around): ShellValue {
    return this.readBody(parse(text), around)
  }

  /** Nothing when the script has no such function. */
  readFunction(name: string, args: readonly ShellWord[], around: Around): ShellValue | undefined {
    const body = this.functions.get(name)
    if (!body || around.depth > mostDepth) return undefined
    const scope = around.scope.fork(args)
    const printed = this.readPart(body, { ...around, scope, depth: around.depth + 1 })
    around.scope.join([scope])
    return printed
  }

  setAlias(definition: string): void {
    const [, name, line] = /^([^=]+)=([^]*)$/.exec(definition) ?? []
    if (name && line) this.aliases.set(name, line)
  }

  readBody({ commands }: Body, around: Around): ShellValue {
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

  private readPart(part: Node | Body, around: Around): ShellValue {
    return 'type' in part && part.type !== ('CompoundList' as string)
      ? this.readNode(part, around)
      : this.readBody(part as Body, around)
  }

  private readNode(node: Node, around: Around): ShellValue {
    switch (node.type) {
      case 'Command':
        return this.readCommand(node, around)
      case 'AndOr':
        return this.readAndOr(node, around)
      case 'Pipeline': {
        const [first, ...others] = node.commands
        if (others.length === 0) return first ? this.readNode(first, around) : nothing
        return node.commands.reduce<ShellValue | undefined>(
          (input, command) => this.readNode(command, { ...inside(around), input }),
          around.input,
        )!
      }
      case 'Redirected': {
        const { redirects, input } = this.readRedirects(node.redirects, around)
        if (redirects.length > 0) this.calls.readCall([], redirects, around)
        return this.readNode(node.command, { ...around, input: input ?? around.input })
      }
      case 'Subshell':
        return this.readBody(node.body, inside(around))
      case 'BraceGroup':
        return this.readBody(node.body, around)
      case 'Coproc':
        return this.readPart(node.body, inside(around))
      case 'Function':
        this.functions.set(node.name.value, node.body)
        return nothing
      case 'If':
        this.readBody(node.clause, around)
        return this.readBranches(
          [node.then, ...node.elif.flatMap(({ clause, then }) => [clause, then]), node.else],
          around,
        )
      case 'Case':
        expandWord(node.word, this.calls.memoryOf(around))
        return this.readBranches([undefined, ...node.items.map(({ body }) => body)], around)
      case 'For':
      case 'Select': {
        const memory = this.calls.memoryOf(around)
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
        for (const script of scriptsWithin(node)) this.readBody(script, inside(around))
        return nothing
      case 'ArithmeticCommand':
        if (/\$\(|`/.test(node.body)) this.read(`: "${node.body}"`, inside(around))
        return nothing
    }
  }

  /** One of them runs, or none where one is missing; afterwards it may have been any. */
  private readBranches(bodies: readonly (Body | undefined)[], around: Around): ShellValue {
    const scopes = bodies.map(() => around.scope.fork())
    const printed = bodies.map((body, at) =>
      body ? this.readBody(body, { ...around, scope: scopes[at]! }) : nothing,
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

  private readCommand({ name, prefix, args, redirects: all }: Command, around: Around): ShellValue {
    const memory = this.calls.memoryOf(around)
    for (const part of prefix) {
      if (part.type !== 'Assignment') continue
      const { value } = part
      const values =
        value.type === 'ArrayValue'
          ? value.elements.flatMap((word) => expandWord(word, memory))
          : expandText(value, memory)
      // Before a program they are its own.
      if (!name || isProxyVariable(part.name)) around.scope.set(part.name, values)
      else if (/(?:PAGER|EDITOR|COMMAND|ASKPASS)$/.test(part.name))
        for (const { text } of values) this.read(text, inside(around))
    }
    const { redirects, input = around.input } = this.readRedirects(all, around)
    const alias = name && this.aliases.get(name.text)
    if (alias !== undefined) {
      this.aliases.delete(name!.text) // it may name itself
      return this.read([alias, ...args.map(({ text }) => text)].join(' '), { ...around, input })
    }
    const words = args.flatMap((arg) => {
      if (arg.type === 'Word') return expandWord(arg, memory)
      const [value = nothing] = arg.value.type === 'Word' ? expandText(arg.value, memory) : [unknownValue]
      around.scope.set(arg.name, [value])
      return [wordOf({ ...value, text: `${arg.name}=${value.text}` }, arg.text)]
    })
    return this.calls.readCall([...(name ? expandWord(name, memory) : []), ...words], redirects, {
      ...around,
      input,
    })
  }

  private readRedirects(all: readonly Redirection[], around: Around) {
    const memory = this.calls.memoryOf(around)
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

/** The commands whose output a condition uses, as in `[[ $(git status) ]]`. */
function scriptsWithin(node: object): Script[] {
  const { script, parts } = node as { script?: Script; parts?: readonly object[] } // read on demand, so no own values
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
