import { parse, type Script, type Word, type WordPart } from 'unbash'
import { literalPattern } from '../../../../base/text/literalPattern'
import {
  plainWord,
  anyName,
  unknownPart,
  unknownValue,
  wordOf,
  type ShellValue,
  type ShellWord,
} from './ShellWord'

/** Provides the state of the shell that is needed to expand words. */
export interface ShellState {
  /** Returns all possible values of a variable, or undefined if they are only known at runtime. */
  valuesOf(name: string): readonly ShellValue[] | undefined
  /** Analyzes a command within a word and returns its output. */
  outputOf(script: Script): ShellValue
  /** Analyzes a command that is connected to a word by a pipe, and returns the path of the pipe. */
  pipeWith(script: Script, direction: '<' | '>'): string
}

type Part = WordPart | { type: 'Plain'; value: string }
type Expansion = Extract<WordPart, { type: 'ParameterExpansion' }>

/** Returns the arguments that a word of a command line is expanded to, which can be none or several. */
export function expandWord(word: Word, memory: ShellState): ShellWord[] {
  const { parts = [{ type: 'Plain' as const, value: word.value }] } = word
  const fields = new Fields()
  for (const [at, part] of parts.entries()) new WordReader(fields, memory).add(part, at === 0)
  return fields.words(word.text)
}

/** Expands a word to a single text, as in an assignment. Returns all possible values. */
export function expandText(word: Word, memory: ShellState): ShellValue[] {
  const { parts = [{ type: 'Plain' as const, value: word.value }] } = word
  return joinParts(parts, memory)
}

export function joinParts(parts: readonly Part[], memory: ShellState): ShellValue[] {
  const fields = new Fields()
  const reader = new WordReader(fields, memory, true)
  fields.add('', { isKept: true })
  for (const [at, part] of parts.entries()) reader.add(part, at === 0)
  return fields.words('')
}

class WordReader {
  constructor(
    private readonly fields: Fields,
    private readonly memory: ShellState,
    private readonly isQuoted = false,
  ) {}

  add(part: Part, isFirst = false): void {
    const { fields, memory, isQuoted } = this
    switch (part.type) {
      case 'Plain':
      case 'Literal':
        return fields.add(isFirst ? this.withHome(part.value) : part.value)
      case 'SingleQuoted':
      case 'AnsiCQuoted':
        return fields.add(part.value, { isKept: true })
      case 'DoubleQuoted':
      case 'LocaleString': {
        fields.add('', { isKept: true })
        const inside = new WordReader(fields, memory, true)
        return part.parts.forEach((child) => inside.add(child))
      }
      case 'Glob':
        return fields.add(part.text, { isPattern: true })
      case 'ExtendedGlob':
        return fields.add('*', { isPattern: true })
      case 'BraceExpansion':
        return fields.choose(this.alternativesOf(part.text), false)
      case 'SimpleExpansion':
        return fields.choose(memory.valuesOf(part.text.slice(1)) ?? [unknownValue], !isQuoted)
      case 'ParameterExpansion':
        return fields.choose(this.valuesOf(part), !isQuoted)
      case 'CommandExpansion':
        return fields.choose([part.script ? memory.outputOf(part.script) : unknownValue], !isQuoted)
      case 'ArithmeticExpansion':
        for (const script of scriptsWithin(part)) memory.outputOf(script)
        return fields.choose([anyName], false)
      case 'ProcessSubstitution':
        return fields.add(part.script ? memory.pipeWith(part.script, part.operator) : unknownPart)
    }
  }

  private withHome(text: string): string {
    return text.replace(/^~([\w.+-]*)(?=\/|$)/, (whole, user: string) => {
      const variable = { '': 'HOME', '+': 'PWD', '-': 'OLDPWD' }[user]
      const home = this.memory.valuesOf(variable ?? 'HOME')?.[0]?.text
      if (home === undefined || variable) return home ?? unknownPart
      return /^\d/.test(user) ? whole : home.replace(/[^/]+$/, user)
    })
  }

  /** Expands `{a,b}` and `{1..3}`. */
  private alternativesOf(text: string): ShellValue[] {
    const inside = text.slice(1, -1)
    const range = /^(-?\d+)\.\.(-?\d+)(?:\.\.\d+)?$|^\w\.\.\w$/.test(inside)
    if (range) return [anyName]
    return splitAlternatives(inside).flatMap((alternative) => {
      const command = parse(`: ${alternative}`).commands[0]?.command
      const word = command?.type === 'Command' ? command.args[0] : undefined
      return word && word.type === 'Word' ? expandWord(word, this.memory) : [plainWord('')]
    })
  }

  private valuesOf({ parameter, prefix, operation }: Expansion): readonly ShellValue[] {
    if (prefix === '#') return [anyName]
    const known = prefix === '!' ? undefined : this.memory.valuesOf(parameter)
    const textOf = (word: Word) => expandText(word, this.memory)
    switch (operation?.type) {
      case undefined:
        return known ?? [unknownValue]
      case 'Default': {
        const isSet = known?.some(({ text }) => text !== '') ?? false
        if (operation.operator.endsWith('+')) return isSet ? textOf(operation.operand) : [plainWord('')]
        if (operation.operator.endsWith('?')) return known ?? [unknownValue]
        return isSet ? known! : textOf(operation.operand)
      }
      case 'Remove': {
        const cut = textOf(operation.operand)[0]?.text ?? ''
        return changed(known, (text) => without(text, operation.operator, cut))
      }
      case 'Replace': {
        const [from, to] = [operation.pattern, operation.replacement].map(
          (word) => textOf(word)[0]?.text ?? '',
        )
        return /[*?[]/.test(from!)
          ? [unknownValue]
          : changed(known, (text) => text.replaceAll(from!, () => to!))
      }
      default:
        for (const script of scriptsWithin([operation])) this.memory.outputOf(script)
        return [unknownValue]
    }
  }
}

/** Returns the scripts in a part of a command line, as in `[[ $(git status) ]]` or `$(( $(wc -l < a) + 1 ))`. */
export function scriptsWithin(node: object): Script[] {
  // These properties are getters, which `Object.values` doesn't return.
  const { script, parts, expression } = node as { script?: Script; parts?: object; expression?: object }
  const inner = new Set<unknown>([...Object.values(node), parts, expression])
  return [
    ...(script ? [script] : []),
    ...[...inner].flatMap((part) => (typeof part === 'object' && part ? scriptsWithin(part) : [])),
  ]
}

function changed(
  values: readonly ShellValue[] | undefined,
  change: (text: string) => string | undefined,
): ShellValue[] {
  return (values ?? [unknownValue]).map(({ text, isPattern }) => {
    const result = text.includes(unknownPart) ? undefined : change(text)
    return result === undefined ? unknownValue : { text: result, isPattern }
  })
}

/**
 * Removes the beginning or end of a text, as `${path%/*}` does. Returns undefined unless the pattern is a text with
 * at most one `*` at one of its ends.
 */
function without(text: string, operator: '#' | '##' | '%' | '%%', cut: string): string | undefined {
  const isEnd = operator.startsWith('%')
  const [, before, literal = '', after] = /^(\*?)([^*?[]+)(\*?)$/.exec(cut) ?? []
  if (before === undefined || (isEnd ? before : after)) return undefined
  if (!(isEnd ? after : before)) {
    const fixed = literalPattern(literal)
    return text.replace(new RegExp(isEnd ? `${fixed}$` : `^${fixed}`), '')
  }
  const isNearest = operator === '%' || operator === '##'
  const at = isNearest ? text.lastIndexOf(literal) : text.indexOf(literal)
  if (at < 0) return text
  return isEnd ? text.slice(0, at) : text.slice(at + literal.length)
}

function splitAlternatives(text: string): string[] {
  const parts = ['']
  let depth = 0
  for (const [piece] of text.matchAll(/\\[^]|'[^']*'|"(?:\\[^]|[^"\\])*"|[^]/g)) {
    if (piece === '{') depth++
    if (piece === '}') depth--
    if (piece === ',' && depth === 0) parts.push('')
    else parts[parts.length - 1] += piece
  }
  return parts
}

interface Field extends ShellValue {
  /** Whether the field is kept even if it is empty. */
  isKept: boolean
}

const maxRows = 100

/** Builds the fields of a word. If a part has several possible values, each of them creates a separate row. */
class Fields {
  private rows: Field[][] = [[{ text: '', isPattern: false, isKept: false }]]

  add(text: string, { isPattern = false, isKept = text !== '' } = {}): void {
    for (const row of this.rows) extend(row, { text, isPattern, isKept })
  }

  choose(values: readonly ShellValue[], isSplit: boolean): void {
    if (this.rows.length * values.length > maxRows) {
      this.rows = [[{ ...unknownValue, isKept: true }]]
      return
    }
    this.rows = this.rows.flatMap((row) =>
      values.map(({ text, isPattern }) => {
        const fields = row.map((field) => ({ ...field }))
        const [first = '', ...others] = isSplit ? text.split(/[ \t\n]+/) : [text]
        extend(fields, { text: first, isPattern, isKept: first !== '' })
        fields.push(...others.map((text) => ({ text, isPattern, isKept: text !== '' })))
        return fields
      }),
    )
  }

  words(raw: string): ShellWord[] {
    return this.rows.flat().flatMap((field) => (field.isKept ? [wordOf(field, raw)] : []))
  }
}

function extend(row: Field[], { text, isPattern, isKept }: Field): void {
  const field = row.at(-1)!
  field.text += text
  field.isPattern ||= isPattern
  field.isKept ||= isKept
}
