import { basename } from 'node:path'
import type { ShellWord } from './ShellWord'

export type ShellDialect = 'posix' | 'cmd' | 'powershell'

export const systemDialect: ShellDialect = process.platform === 'win32' ? 'cmd' : 'posix'

export interface Redirect {
  operator: string
  target: ShellWord
}

/** A single program call in a command line. */
export interface ShellCommand {
  /** The program's name in lower case, without folder and extension. Empty for a redirect without a program. */
  name: string
  args: ShellWord[]
  /** The programs that run it, such as sudo, npx or xargs, from the outermost to the innermost. */
  wrappers: string[]
  redirects: Redirect[]
  /** The folders in which it could run: after a `cd` that can fail, also the previous one. Empty if unknown. */
  folders: readonly string[]
  /** The text of its standard input, if the command line contains it. */
  input?: string
  /** The proxies that the line has set in the environment, through which the program sends its requests. */
  proxies?: readonly string[]
  /** Whether a shell executes text that is only known at runtime. */
  runsUnknownText?: boolean
  /** Whether it runs in the shell of the command line, so that a `cd` affects all later commands. */
  isOuter: boolean
  /** Whether it is part of a script or of program code, not of the command line itself. */
  isInScript?: boolean
  /** Whether it comes from the project's own scripts, such as package scripts or makefiles. */
  isOwnScript?: boolean
  /** The script file that contains it. */
  scriptFile?: string
  /** The program code that it runs, if it is known. */
  code?: string
}

/** Returns the arguments as one line, without quotes. */
export function wordsOf({ args }: { args: readonly ShellWord[] }): string {
  return args.map(({ text }) => text).join(' ')
}

/** Returns the program and its arguments as one line, without quotes. */
export function commandLine({ name, args }: Pick<ShellCommand, 'name' | 'args'>): string {
  return [name, ...args.map(({ text }) => text)].join(' ')
}

export function programName(text: string): string {
  const name = basename(text.replaceAll('\\', '/')).toLowerCase()
  return name.replace(/(?<=.)@.*$|\.(?:exe|cmd|bat|com)$/, '') // npx accepts a version after the name
}
