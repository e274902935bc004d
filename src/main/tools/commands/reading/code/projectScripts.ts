import type { ReadProjectFile } from '../../programs/Program'
import { packageScripts } from '../../programs/npm'
import { programOf } from '../../programs/programs'
import type { ShellWord } from '../words/ShellWord'

/** Returns the package scripts, make targets or git hooks that a call runs, as shell commands. */
export function projectScripts(name: string, args: readonly ShellWord[], read: ReadProjectFile): string[] {
  if (name === 'node' && args[0]?.text === '--run') return packageScripts(args[1]?.text, read)
  const { scripts, hooks } = programOf(name)?.runs ?? {}
  return (scripts ?? hooks)?.(args, read) ?? []
}
