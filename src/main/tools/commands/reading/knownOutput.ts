/*
 * Predicts what a call prints, so that the text can stand in for a command substitution or piped
 * input. `knownOutput` is a chain of cases whose order matters: a program's own `prints`
 * definition wins, then come fixed answers by name, then file listings, and last the filters,
 * which hand on their input. Results are exact text, a pattern that covers the possible output, or
 * `unknownValue` when the call doesn't tell enough.
 */
import { dirname } from 'node:path'
import { isFile } from '../../../base/files/fileEntry'
import { programOf } from '../programs/programs'
import { foundBy } from './findCommand'
import {
  emptyValue,
  placesOf,
  plainWord,
  anyName,
  unknownPart,
  unknownValue,
  type ShellValue,
  type ShellWord,
} from './words/ShellWord'

interface Call {
  name: string
  args: readonly ShellWord[]
  folders: readonly string[]
  input: ShellValue | undefined
}

const programsWithoutOutput = new Set(
  `cd chdir pushd popd mkdir rm mv cp ln touch chmod set export declare local readonly unset test [ true false
   : shopt sleep trap read source .`.split(/\s+/),
)
/** Programs that print some of their input lines unchanged. */
const filters = new Set('grep egrep fgrep rg head tail sort uniq shuf tac tee cat'.split(' '))
/** Programs that print a number, date or version, which can't be a path to another folder. */
const programsPrintingNames = new Set(
  'date whoami id uname hostname nproc arch wc seq expr uuidgen nanoid stat du cksum tty'.split(' '),
)
const programsListingFiles = new Set('fd fdfind tree get-childitem gci'.split(' '))
/** Programs that print settings for a shell, to be run with `eval`. */
const initialisers = new Set(
  `ssh-agent direnv pyenv rbenv nodenv fnm conda mamba starship zoxide mise asdf opam dircolors thefuck
   register-python-argcomplete`.split(/\s+/),
)

/**
 * Returns the output of a program as far as its call shows it. File names that it finds are returned as a pattern.
 */
export function knownOutput(
  { name, args, folders, input }: Call,
  textIn: (file: ShellWord) => string | undefined,
): ShellValue {
  // Values of options count as operands here, too: `head -n 5` has the operand `5`. The limits
  // further down allow for that.
  const operands = args.filter(({ text }) => !text.startsWith('-'))
  const [first] = operands
  const known = (text: string | undefined): ShellValue =>
    text === undefined || text.includes(unknownPart) ? unknownValue : { text, isPattern: false }
  const { output, isForShell } = programOf(name)?.prints ?? {}
  if (output) return output(args, folders)
  if (programsWithoutOutput.has(name)) return emptyValue
  if (programsPrintingNames.has(name)) return anyName
  if (isForShell || initialisers.has(name)) return { text: ': *', isPattern: true }
  if (name === 'echo')
    return joined(
      args.filter(({ text }) => !/^-[neE]+$/.test(text)),
      ' ',
    )
  if (name === 'printf') return formatted(args)
  if (name === 'pwd') return known(folders[0])
  if (name === 'mktemp') return { text: `${process.env.TMPDIR || '/tmp'}/tmp.*`, isPattern: true }
  if (name === 'dirname')
    return first && !first.text.startsWith(unknownPart)
      ? { ...first, text: dirname(first.text) }
      : unknownValue
  if (name === 'basename') return anyName
  if (/^(?:realpath|readlink|cygpath)$/.test(name)) return known(first && placesOf(first, folders)[0])
  if (name === 'lsof' || name === 'pgrep' || name === 'pidof') return processMark(name, args)
  if (name === 'find') return joined(foundBy(args), '\n')
  if (name === 'ls' || name === 'dir') {
    const isBare = !args.some(({ text }) => /^-\w*d/.test(text))
    // `ls src` prints bare names from inside the folder, so the operand is replaced by `anyName`.
    // Files, patterns and operands under `-d` are printed as written and stay. This looks at the
    // disk, so a path that doesn't exist counts as a folder.
    const isListed = (word: ShellWord) => isBare && !word.isPattern && !placesOf(word, folders).some(isFile)
    return joined(
      operands.map((word) => (isListed(word) ? anyName : word)),
      '\n',
      anyName,
    )
  }
  if (name === 'get-childitem' || name === 'gci') {
    const at = args.findIndex(({ text }) => /^-(?:filter|include)$/i.test(text))
    const names = at < 0 ? [] : [plainWord('-name'), ...args.slice(at + 1, at + 2)]
    const isDeep = args.some(({ text }) => /^-r/i.test(text))
    if (isDeep || at >= 0)
      return joined(foundBy([...operands.filter((word) => word !== names[1]), ...names]), '\n')
  }
  if (programsListingFiles.has(name)) return joined(operands.map(listed), '\n', anyName)
  if (!filters.has(name)) return unknownValue
  if (name === 'cat' && first) return known(textIn(first))
  // Operands of `cat` and `sort` are files, so one is enough to rule out the piped input. The
  // other filters may have one, such as the expression of `grep` or the number of `head -n 5`. The
  // whole input is returned, although the filter may drop lines.
  if (input && operands.length <= (name === 'cat' || name === 'sort' ? 0 : 1)) return input
  const isListing = /^(?:[ef]?grep|rg)$/.test(name) && args.some(({ text }) => /^-\w*l|^--files/.test(text))
  return isListing ? joined(operands.slice(1).map(listed), '\n', anyName) : unknownValue
}

/**
 * Returns a mark for process ids that contains how they were found. That is enough to check the processes that a
 * command ends.
 */
function processMark(name: string, args: readonly ShellWord[]): ShellValue {
  const words = args.map(({ text }) => text)
  const port = /:(\d+)/.exec(words.join(' '))?.[1]
  const wanted = words.filter((text) => !text.startsWith('-')).at(-1)
  const [by, text] =
    name === 'lsof' ? ['port', port] : [words.some((text) => /^-\w*f/.test(text)) ? 'line' : 'name', wanted]
  // `lsof -ti :8080` gives `%port:8080`, and `pgrep -f 'node a'` gives `%line:node%20a`. The
  // encoding keeps spaces out, so the mark stays a single word.
  return text ? { text: `%${by}:${encodeURIComponent(text)}`, isPattern: false } : unknownValue
}

/** Returns a pattern for the content of a folder. */
function listed({ text, isPattern }: ShellWord): ShellValue {
  return isPattern ? { text, isPattern } : { text: `${text}/*`, isPattern: true }
}

function joined(values: readonly ShellValue[], between: string, without = emptyValue): ShellValue {
  if (values.length === 0) return without
  return {
    text: values.map(({ text }) => text).join(between),
    isPattern: values.some(({ isPattern }) => isPattern),
  }
}

/** Returns the output of `printf`. The format is repeated until all arguments are used. */
function formatted([format, ...args]: readonly ShellWord[]): ShellValue {
  if (!format || format.text.startsWith('-')) return unknownValue
  const rest = args.map(({ text }) => text)
  const lines: string[] = []
  // The format is printed once even without arguments. `printf '%s-' a b` takes two rounds and
  // gives `a-b-`. A format without placeholders never uses up its arguments, so it must not be
  // repeated.
  do {
    lines.push(
      format.text.replace(/%[-\d.]*([a-z%])/g, (_, kind) => (kind === '%' ? '%' : (rest.shift() ?? ''))),
    )
  } while (rest.length > 0 && /%[-\d.]*[a-z]/.test(format.text) && lines.length < 100)
  // All escapes are replaced in a single pass, so an escaped backslash before an `n` doesn't turn
  // into a line break.
  const text = lines.join('').replace(/\\(?:n|t|0?[0-7]{1,3}|x[\da-f]{1,2}|\\)/gi, unescapeCharacter)
  return { text, isPattern: [format, ...args].some(({ isPattern }) => isPattern) }
}

function unescapeCharacter(escape: string): string {
  const kind = escape[1]!
  if (kind === 'n') return '\n'
  if (kind === 't') return '\t'
  if (kind === '\\') return '\\'
  // Hexadecimal digits start behind the `x`, octal ones right behind the backslash: `\x41` and
  // `\101` both give 65, the letter `A`.
  return String.fromCharCode(
    kind === 'x' ? Number.parseInt(escape.slice(2), 16) : Number.parseInt(escape.slice(1), 8),
  )
}
