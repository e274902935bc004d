import { parse } from 'unbash'
import { readWindowsCalls } from './readWindowsCalls'
import { systemDialect } from './words/ShellCommand'

/** Whether a part of the command line keeps running after the shell has ended. */
export function runsInBackground(line: string): boolean {
  return systemDialect === 'posix' && parse(line).commands.some(({ background }) => background)
}

/** Whether the command line is a single program call, so that options can be added at its end. */
export function isLoneCommand(line: string): boolean {
  if (systemDialect !== 'posix') return readWindowsCalls(line, systemDialect).length === 1
  const [first, ...others] = parse(line.trim()).commands
  return others.length === 0 && !first?.background && first?.command.type === 'Command'
}
