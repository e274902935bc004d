/*
 * Sorts a call into script text, a script file or standard input, and notes the dialect of a text.
 * The program name picks the route: POSIX-like shells and PowerShell have readers for their
 * options, while `source`, `trap` and `cmd` are handled in place. The PowerShell reader borrows
 * the `text` helper, which turns an empty word list into no script at all.
 */
import { hasOption, readOptions } from './readOptions'
import type { ShellDialect } from './ShellCommand'
import type { ShellWord } from './ShellWord'

/** What a shell is given to run. */
export type GivenScript =
  | { kind: 'text'; text: string; args: ShellWord[]; dialect: ShellDialect }
  | { kind: 'file'; file: ShellWord; args: ShellWord[] }
  | { kind: 'input' }

const shells = new Set('sh bash zsh dash ksh ash fish su'.split(' '))

/** The script that a call hands to a shell; nothing when it calls none. */
export function givenScript(name: string, args: readonly ShellWord[]): GivenScript | undefined {
  if (shells.has(name)) return givenToShell(args)
  if (name === 'source' || name === '.')
    return args[0] && { kind: 'file', file: args[0], args: args.slice(1) }
  const text = (words: readonly ShellWord[], dialect: ShellDialect): GivenScript | undefined =>
    words.length > 0
      ? { kind: 'text', text: words.map(({ text }) => text).join(' '), args: [], dialect }
      : undefined
  if (name === 'trap') return text(args.slice(0, 1), 'posix')
  // Without a switch, `findIndex` gives -1 and the slice starts at 0, so all words count as the
  // command. `cmd /c del a` gives `del a`.
  if (name === 'cmd')
    return text(args.slice(args.findIndex(({ text }) => /^\/[ckr]$/i.test(text)) + 1), 'cmd')
  return name === 'powershell' || name === 'pwsh' ? givenToPowerShell(args, text) : undefined
}

function givenToShell(args: readonly ShellWord[]): GivenScript | undefined {
  // `-o` takes a value, so `bash -o pipefail a.sh` has `a.sh` as its file. Options behind the
  // first operand belong to the script.
  const call = readOptions(args, { valued: '-O +O -o +o --init-file --rcfile', endsAtOperand: true })
  const [first, ...others] = call.operands
  if (hasOption(call, '--version --help')) return undefined
  // The words behind the text are its own: $0, $1 and so on.
  if (hasOption(call, '-c'))
    return first && { kind: 'text', text: first.text, args: others.slice(1), dialect: 'posix' }
  return first && !hasOption(call, '-s') ? { kind: 'file', file: first, args: others } : { kind: 'input' }
}

function givenToPowerShell(
  args: readonly ShellWord[],
  text: (words: readonly ShellWord[], dialect: ShellDialect) => GivenScript | undefined,
): GivenScript | undefined {
  // PowerShell accepts shortened parameter names, so the first letter decides. `-ex` is passed
  // over, because `-ExecutionPolicy` would otherwise be read as an encoded command.
  const at = args.findIndex(({ text }) => /^[-/](?:e|c|f)/i.test(text) && !/^-ex/i.test(text))
  const option = args[at]?.text.slice(1, 2).toLowerCase()
  const rest = args.slice(at + 1)
  if (option === 'e') {
    // PowerShell expects Base64 of UTF-16LE text here. Decoding it as UTF-8 would leave a null
    // character behind every ASCII letter.
    const decoded = Buffer.from(rest[0]?.text ?? '', 'base64').toString('utf16le')
    return { kind: 'text', text: decoded, args: [], dialect: 'powershell' }
  }
  if (option === 'f') return rest[0] && { kind: 'file', file: rest[0], args: rest.slice(1) }
  return text(at < 0 ? args.filter(({ text }) => !text.startsWith('-')) : rest, 'powershell')
}
