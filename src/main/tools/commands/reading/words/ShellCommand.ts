import { basename } from 'node:path'
import type { ShellWord } from './ShellWord'

export type ShellDialect = 'posix' | 'cmd' | 'powershell'

export const systemDialect: ShellDialect = process.platform === 'win32' ? 'cmd' : 'posix'

export interface Redirect {
  operator: string
  target: ShellWord
}

/** One program call of a command line, however it is wrapped up. */
export interface ShellCommand {
  /** The program in lower case, without folder and ending. Empty for a redirection that needs none. */
  name: string
  args: ShellWord[]
  /** What runs it, such as sudo, npx or xargs, from the outside in. */
  wrappers: string[]
  redirects: Redirect[]
  /** Where it may run: after a `cd` that can fail, the folder before it too. Empty when nobody can tell. */
  folders: readonly string[]
  /** What it reads from its standard input, as far as the command line says so. */
  input?: string
  /** The proxies that the line has set in the environment: the program's requests pass through them. */
  proxies?: readonly string[]
  /** A shell runs text that is known only then. */
  runsUnknownText?: boolean
  /** The shell of the command line runs it: a `cd` there moves all that follows. */
  isOuter: boolean
  /** It stands in a script or in code, not in the line itself. */
  isInScript?: boolean
}

/** The command as one line of plain words. */
export function commandLine({ name, args }: Pick<ShellCommand, 'name' | 'args'>): string {
  return [name, ...args.map(({ text }) => text)].join(' ')
}

export function programName(text: string): string {
  const name = basename(text.replaceAll('\\', '/')).toLowerCase()
  return name.replace(/(?<=.)@.*$|\.(?:exe|cmd|bat|com)$/, '') // npx takes a version behind the name
}
