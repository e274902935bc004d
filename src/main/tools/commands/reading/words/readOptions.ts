import type { ShellCommand } from './ShellCommand'
import type { ShellWord } from './ShellWord'

interface Option {
  /** The name including its dashes, as in "-o", "--output" or "-out". */
  name: string
  value?: ShellWord
}

/** The parsed arguments of a call. */
export interface CallOptions {
  options: Option[]
  operands: ShellWord[]
}

interface Reading {
  /** The options that take a value, separated by spaces. */
  valued?: string
  /** Whether options end at the first operand, because everything after it belongs to another program. */
  endsAtOperand?: boolean
}

/** Separates the arguments of a call into options, their values and operands, following the usual conventions. */
export function readOptions(
  args: readonly ShellWord[],
  { valued = '', endsAtOperand }: Reading = {},
): CallOptions {
  const takesValue = new Set(valued.split(/\s+/))
  const options: Option[] = []
  const operands: ShellWord[] = []
  for (let at = 0; at < args.length; at++) {
    const word = args[at]!
    if (word.text === '--') return { options, operands: [...operands, ...args.slice(at + 1)] }
    if (!word.text.startsWith('-') || word.text === '-') {
      if (endsAtOperand) return { options, operands: args.slice(at) }
      operands.push(word)
      continue
    }
    const found = splitOption(word, takesValue)
    const last = found.at(-1)!
    if (last.value === undefined && takesValue.has(last.name)) last.value = args[++at]
    options.push(...found)
  }
  return { options, operands }
}

export function hasOption({ options }: CallOptions, names: string): boolean {
  const wanted = names.split(' ')
  return options.some(({ name }) => wanted.includes(name))
}

/** Returns the values of the given options. */
export function optionValues({ options }: CallOptions, names: string): ShellWord[] {
  const wanted = names.split(/\s+/)
  return options.flatMap(({ name, value }) => (value && wanted.includes(name) ? [value] : []))
}

/** Splits combined options: `-ro file` is `-r -o file`. `-ofile` and `--output=file` contain their value. */
function splitOption(word: ShellWord, takesValue: ReadonlySet<string>): Option[] {
  const { text } = word
  const equals = text.indexOf('=')
  const name = equals < 0 ? text : text.slice(0, equals)
  const valueFrom = (at: number): ShellWord => ({ ...word, text: text.slice(at) })
  if (text.startsWith('--') || takesValue.has(name))
    return [{ name, ...(equals >= 0 && { value: valueFrom(equals + 1) }) }]
  const letters: Option[] = []
  for (let at = 1; at < text.length; at++) {
    const name = `-${text[at]}`
    const hasRest = takesValue.has(name) && at + 1 < text.length
    letters.push({ name, ...(hasRest && { value: valueFrom(at + 1) }) })
    if (hasRest) break
  }
  return letters
}

const searchPrograms = /^(?:[efz]?grep|rg|ag|ack|rgrep)$/

/** Returns the arguments of a call without the pattern that it searches for, which can look like a path. */
export function withoutPattern({ name, args }: Pick<ShellCommand, 'name' | 'args'>): readonly ShellWord[] {
  if (!searchPrograms.test(name)) return args
  const given = readOptions(args, {
    valued: '-e --regexp -f --file -m -A -B -C -t -g --include --exclude --exclude-dir --glob --type',
  })
  const isGiven = hasOption(given, '-e --regexp -f --file')
  const patterns = isGiven ? optionValues(given, '-e --regexp') : given.operands.slice(0, 1)
  return args.filter((word) => !patterns.includes(word))
}
