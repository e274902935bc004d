import type { ShellScope } from './words/ShellScope'
import type { ShellValue } from './words/ShellWord'

/** The context in which a command is analyzed. */
export interface ReadingContext {
  scope: ShellScope
  /** The programs that run the command, such as sudo or xargs, from the outermost to the innermost. */
  wrappers: readonly string[]
  input?: ShellValue
  isOuter: boolean
  /** Whether the command is part of a script or of program code, not of the command line itself. */
  isInScript?: boolean
  /** Whether the command is in a script file. Commands that such scripts build at runtime are usually harmless. */
  isInFile?: boolean
  /** Whether the command comes from the project's own scripts, such as package scripts or makefiles. */
  isOwnScript?: boolean
  /** The script file that contains the command. */
  scriptFile?: string
  /** The nesting level of scripts, functions and similar constructs. */
  depth: number
}

export const maxDepth = 8

/** Returns the context for a subshell, whose changes to variables and folders end with it. */
export function nestedContext(context: ReadingContext, wrapper?: string): ReadingContext {
  const { wrappers, scope, depth } = context
  const next = { ...context, scope: scope.fork(), isOuter: false }
  return wrapper === undefined ? next : { ...next, wrappers: [...wrappers, wrapper], depth: depth + 1 }
}
