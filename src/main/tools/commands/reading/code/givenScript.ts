import { hasOption, readOptions } from '../words/readOptions'
import type { ShellDialect } from '../words/ShellCommand'
import { unknownPart, type ShellWord } from '../words/ShellWord'

/** The script that a shell runs. */
export type GivenScript = { args?: ShellWord[]; isSourced?: boolean } & (
  | { kind: 'text'; text: string; dialect: ShellDialect }
  | { kind: 'file'; file: ShellWord; dialect: ShellDialect }
  | { kind: 'input' }
)

const shells = new Set('sh bash zsh dash ksh ash fish su'.split(' '))

/** Returns the script that a call passes to a shell, or undefined if it calls none. */
export function givenScript(name: string, args: readonly ShellWord[]): GivenScript | undefined {
  if (shells.has(name)) return givenToShell(args)
  const [first, ...others] = args
  switch (name) {
    case 'source':
    case '.':
      return first && { kind: 'file', file: first, args: others, dialect: 'posix', isSourced: true }
    case 'eval':
      return { ...textOf(args, 'posix'), isSourced: true }
    case 'parallel': // without a command, it runs its input lines
      return { kind: 'input' }
    case 'iex':
    case 'invoke-expression':
      return args.length > 0 ? textOf(args, 'powershell') : { kind: 'input' }
    case 'trap':
      return textOf(args.slice(0, 1), 'posix')
    case 'cmd':
      return textOf(args.slice(args.findIndex(({ text }) => /^\/[ckr]$/i.test(text)) + 1), 'cmd')
    case 'forfiles': {
      const command = args[args.findIndex(({ text }) => /^[/-]c$/i.test(text)) + 1]?.text ?? ''
      return {
        kind: 'text',
        text: command.replace(/@(?:file|fname|path|relpath)/gi, unknownPart),
        dialect: 'cmd',
      }
    }
    case 'powershell':
    case 'pwsh':
      return givenToPowerShell(args)
    default:
      return undefined
  }
}

function textOf(words: readonly ShellWord[], dialect: ShellDialect): GivenScript {
  return { kind: 'text', text: words.map(({ text }) => text).join(' '), dialect }
}

function givenToShell(args: readonly ShellWord[]): GivenScript | undefined {
  const call = readOptions(args, { valued: '-O +O -o +o --init-file --rcfile', endsAtOperand: true })
  const [first, ...others] = call.operands
  if (hasOption(call, '--version --help')) return undefined
  // The arguments after the script are its parameters: $0, $1 and so on.
  if (hasOption(call, '-c'))
    return first && { kind: 'text', text: first.text, args: others.slice(1), dialect: 'posix' }
  return first && !hasOption(call, '-s')
    ? { kind: 'file', file: first, args: others, dialect: 'posix' }
    : { kind: 'input' }
}

/** Options of PowerShell that are followed by a value, such as `-ExecutionPolicy Bypass`. */
const withValue = /^[-/](?:ep|ex|v|w|i|o|conf|cu|se)/i

function givenToPowerShell(args: readonly ShellWord[]): GivenScript {
  const first = args.findIndex(
    ({ text }, at) => !/^[-/]/.test(text) && !withValue.test(args[at - 1]?.text ?? ''),
  )
  const own = first < 0 ? args : args.slice(0, first) // later ones belong to the script, such as `-Force`
  const at = own.findIndex(({ text }) => /^[-/](?:e|c|f)/i.test(text) && !withValue.test(text))
  const option = args[at]?.text.slice(1, 2).toLowerCase()
  const rest = args.slice(at + 1)
  if (option === 'e') {
    const text = Buffer.from(rest[0]?.text ?? '', 'base64').toString('utf16le')
    return { kind: 'text', text, dialect: 'powershell' }
  }
  if (option === 'f' && rest[0])
    return { kind: 'file', file: rest[0], args: rest.slice(1), dialect: 'powershell' }
  return textOf(at < 0 ? args.slice(own.length) : rest, 'powershell')
}
