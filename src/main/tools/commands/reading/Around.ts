import type { ShellScope } from './words/ShellScope'
import type { ShellValue } from './words/ShellWord'

/** What lies around a command that is being read. */
export interface Around {
  scope: ShellScope
  /** What runs it, such as sudo or xargs, from the outside in. */
  wrappers: readonly string[]
  input?: ShellValue
  isOuter: boolean
  /** It stands in a script or in code, not in the line itself. */
  isInScript?: boolean
  /** It stands in a file that the line runs: what such scripts put together themselves is mostly harmless. */
  isInFile?: boolean
  /** How many scripts, functions and the like it stands in. */
  depth: number
}

export const mostDepth = 8

/** For a subshell: what it changes ends with it. */
export function inside(around: Around, wrapper?: string): Around {
  const { wrappers, scope, depth } = around
  const next = { ...around, scope: scope.fork(), isOuter: false }
  return wrapper === undefined ? next : { ...next, wrappers: [...wrappers, wrapper], depth: depth + 1 }
}
