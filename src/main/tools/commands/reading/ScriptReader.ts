/*
 * Walks the syntax tree of a shell script in execution order, expands its words with the current
 * scope, and hands each program call to a `CallReader`. The output of a call travels back up, so
 * that it can become the input of the next pipeline stage or the result of the script. Control
 * flow isn't evaluated: alternatives are read on forks of the scope, which are then merged.
 * Functions and aliases are kept on the reader, so a call finds them only after their definition
 * was read.
 */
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
import { expandText, expandWord, joinParts, scriptsWithin, type ShellState } from './words/expandWord'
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
  readCall(words: readonly ShellWord[], redirects: Redirect[], context: ReadingContext): ShellValue
  /**
   * Returns the state with which the words of a command are expanded.
   */
  stateOf(context: ReadingContext): ShellState
  /**
   * Returns undefined if the content can't be determined. The input then counts as unknown, not as
   * empty.
   */
  textIn(file: ShellWord, context: ReadingContext): string | undefined
}

/** Analyzes a shell script in the order of its execution, and passes on each program call. */
export class ScriptReader {
  /**
   * Belongs to the reader and not to a scope, so a definition in a subshell or branch is also
   * found afterwards. A later definition replaces an earlier one.
   */
  private readonly functions = new Map<string, Node | Body>()
  private readonly aliases = new Map<string, string>()

  constructor(private readonly calls: CallReader) {}

  /** Analyzes a script and returns its output. */
  read(text: string, context: ReadingContext): ShellValue {
    return this.readBody(parse(text), context)
  }

  /** Analyzes the call of a function and returns its output. Returns undefined if the script has no such function. */
  readFunction(name: string, args: readonly ShellWord[], context: ReadingContext): ShellValue | undefined {
    const body = this.functions.get(name)
    // The depth limit ends the analysis of functions that call themselves. At depth 8 a body is
    // still read, at depth 9 the call is treated like that of an unknown function.
    if (!body || context.depth > maxDepth) return undefined
    const scope = context.scope.fork(args)
    const printed = this.readPart(body, { ...context, scope, depth: context.depth + 1 })
    // Merging the single fork brings the changes of the function back to the caller, whose own
    // arguments stay separate.
    context.scope.mergeBranches([scope])
    return printed
  }

  setAlias(definition: string): void {
    // Splits at the first `=`, so `ll=ls -l --color=auto` defines `ll` as `ls -l --color=auto`.
    // Without a `=`, a name or a value, nothing is stored.
    const [, name, line] = /^([^=]+)=([^]*)$/.exec(definition) ?? []
    if (name && line) this.aliases.set(name, line)
  }

  readBody({ commands }: Body, context: ReadingContext): ShellValue {
    const printed = commands.map(({ command, background }) => {
      // In `cd web && npm start &`, the `cd` doesn't change the folder of the outer shell.
      const output = this.readNode(command, background ? nestedContext(context) : context)
      // The next command of a list runs even if this one failed.
      context.scope.allowFailure()
      return output
    })
    // Silent commands must not add blank lines: the outputs "a", "" and "b" become "a\nb". A
    // single remaining output is returned unchanged.
    const outputs = printed.filter(({ text }) => text !== '')
    if (outputs.length < 2) return outputs[0] ?? emptyValue
    return {
      text: outputs.map(({ text }) => text).join('\n'),
      isPattern: outputs.some(({ isPattern }) => isPattern),
    }
  }

  private readPart(part: Node | Body, context: ReadingContext): ShellValue {
    // The body of a compound command can be a plain list, which has no case in `readNode`. The
    // cast is needed because `Node` doesn't declare the type "CompoundList".
    return 'type' in part && part.type !== ('CompoundList' as string)
      ? this.readNode(part, context)
      : this.readBody(part as Body, context)
  }

  private readNode(node: Node, context: ReadingContext): ShellValue {
    switch (node.type) {
      case 'Command':
        return this.readCommand(node, context)
      case 'AndOr':
        return this.readAndOr(node, context)
      case 'Pipeline': {
        const [first, ...others] = node.commands
        // A single command stays in the current scope, so that a `cd` affects the commands after
        // it.
        if (others.length === 0) return first ? this.readNode(first, context) : emptyValue
        // Each stage gets its own subshell and the output of the stage before it. The first one
        // reads the input of the whole pipeline.
        return node.commands.reduce<ShellValue | undefined>(
          (input, command) => this.readNode(command, { ...nestedContext(context), input }),
          context.input,
        )!
      }
      case 'Redirected': {
        const { redirects, input } = this.readRedirects(node.redirects, context)
        // The redirects of a group or loop belong to no program, so they are reported as a call
        // without words.
        if (redirects.length > 0) this.calls.readCall([], redirects, context)
        return this.readNode(node.command, { ...context, input: input ?? context.input })
      }
      case 'Subshell':
        return this.readBody(node.body, nestedContext(context))
      case 'BraceGroup':
        return this.readBody(node.body, context)
      case 'Coproc':
        return this.readPart(node.body, nestedContext(context))
      case 'Function':
        // The body is read at each call instead, with the arguments and the scope of that call.
        this.functions.set(node.name.value, node.body)
        return emptyValue
      case 'If':
        // The first condition always runs, so its changes apply to the outer scope. For `if a;
        // then b; elif c; then d; fi`, the alternatives are b, c, d and undefined for the absent
        // `else`.
        this.readBody(node.clause, context)
        return this.readBranches(
          [node.then, ...node.elif.flatMap(({ clause, then }) => [clause, then]), node.else],
          context,
        )
      case 'Case':
        // The value of the word doesn't select an item. All items count as possible, and so does
        // no match.
        expandWord(node.word, this.calls.stateOf(context))
        return this.readBranches([undefined, ...node.items.map(({ body }) => body)], context)
      case 'For':
      case 'Select': {
        const memory = this.calls.stateOf(context)
        // The variable holds all items at once and the body is read a single time. Without a word
        // list, a shell loops over the script's arguments.
        const items = node.wordlist?.flatMap((word) => expandWord(word, memory))
        context.scope.set(node.name.value, items ?? context.scope.args)
        return this.readBranches([undefined, node.body], context)
      }
      case 'While':
        // The condition runs at least once, but the body possibly never.
        this.readBody(node.clause, context)
        return this.readBranches([undefined, node.body], context)
      case 'ArithmeticFor': {
        const { initialize, test, update } = node
        for (const script of scriptsWithin([initialize, test, update]))
          this.readBody(script, nestedContext(context))
        return this.readBranches([undefined, node.body], context)
      }
      case 'TestCommand':
      case 'ArithmeticCommand':
        for (const script of scriptsWithin(node)) this.readBody(script, nestedContext(context))
        return emptyValue
    }
  }

  /**
   * Analyzes alternative branches, such as those of an `if`. An undefined branch means that possibly none is
   * executed. Afterwards, any of them could have been executed.
   */
  private readBranches(bodies: readonly (Body | undefined)[], context: ReadingContext): ShellValue {
    const scopes = bodies.map(() => context.scope.fork())
    const printed = bodies.map((body, at) =>
      body ? this.readBody(body, { ...context, scope: scopes[at]! }) : emptyValue,
    )
    context.scope.mergeBranches(scopes)
    // It isn't known which branch ran, so any output makes the result unknown.
    return printed.every(({ text }) => text === '') ? emptyValue : unknownValue
  }

  private readAndOr({ commands, operators }: AndOr, context: ReadingContext): ShellValue {
    const { scope } = context
    const printed = commands.map((command, at) => {
      // `operators[at - 1]` stands before the command and is undefined for the first one. In `a &&
      // b || c`, only c is read in the scope of a failure.
      if (operators[at - 1] !== '||') return this.readNode(command, context)
      const failed = scope.forkFailed()
      const output = this.readNode(command, { ...context, scope: failed })
      // After `cd web || exit`, the folder can only be "web".
      if (endsShell(command)) scope.assumeSuccess()
      else scope.mergeBranches([scope.fork(), failed])
      return output
    })
    return printed.findLast(({ text }) => text !== '') ?? emptyValue
  }

  private readCommand({ name, prefix, args, redirects: all }: Command, context: ReadingContext): ShellValue {
    const memory = this.calls.stateOf(context)
    for (const part of prefix) {
      if (part.type !== 'Assignment') continue
      const { value } = part
      const values =
        value.type === 'ArrayValue'
          ? value.elements.flatMap((word) => expandWord(word, memory))
          : expandText(value, memory)
      // Assignments before a program only apply to that program.
      if (!name || isProxyVariable(part.name)) context.scope.set(part.name, values)
      else if (/(?:PAGER|EDITOR|COMMAND|ASKPASS)$/.test(part.name))
        for (const { text } of values) this.read(text, nestedContext(context))
    }
    const { redirects, input = context.input } = this.readRedirects(all, context)
    const alias = name && this.aliases.get(name.text)
    if (alias !== undefined) {
      this.aliases.delete(name!.text) // an alias can contain its own name
      // The arguments are joined in their source form, because the new line is parsed and expanded
      // as a whole.
      return this.read([alias, ...args.map(({ text }) => text)].join(' '), { ...context, input })
    }
    const words = args.flatMap((arg) => {
      if (arg.type === 'Word') return expandWord(arg, memory)
      // In `export A=b`, the argument sets the variable and is also passed on as the word "A=b".
      // An array counts as unknown.
      const [value = emptyValue] = arg.value.type === 'Word' ? expandText(arg.value, memory) : [unknownValue]
      context.scope.set(arg.name, [value])
      return [wordOf({ ...value, text: `${arg.name}=${value.text}` }, arg.text)]
    })
    // The word list is empty if the command consists only of assignments or redirects.
    return this.calls.readCall([...(name ? expandWord(name, memory) : []), ...words], redirects, {
      ...context,
      input,
    })
  }

  private readRedirects(all: readonly Redirection[], context: ReadingContext) {
    const memory = this.calls.stateOf(context)
    const redirects: Redirect[] = []
    let input: ShellValue | undefined
    // If several redirects provide input, the last one wins. Without any, `input` stays undefined
    // and the callers fall back to the outer input.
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
      const text = target.text === '/dev/null' ? '' : this.calls.textIn(target, context)
      // An unreadable file must not yield undefined, or the piped input would be used in its
      // place.
      input = text === undefined ? unknownValue : { text, isPattern: false }
    }
    return { redirects, input }
  }
}

function endsShell(node: Node): boolean {
  // One such command anywhere in the group is enough, as in `{ echo failed; exit 1; }`. A subshell
  // doesn't count, because `exit` ends only the subshell itself.
  if (node.type === 'BraceGroup') return node.body.commands.some(({ command }) => endsShell(command))
  return node.type === 'Command' && /^(?:exit|return|break|continue)$/.test(node.name?.value ?? '')
}
