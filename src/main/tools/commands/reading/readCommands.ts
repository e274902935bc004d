import { homeFolder } from '../../../base/program/appFolders'
import type { Command } from '../types'
import { CommandReader } from './CommandReader'
import type { ReadFile } from './words/LineFiles'
import { systemDialect, type ShellCommand, type ShellDialect } from './words/ShellCommand'
import { ShellScope } from './words/ShellScope'

interface ReadingOptions {
  dialect?: ShellDialect
  /** If given, the scripts that a command runs are analyzed, too. */
  readFile?: ReadFile
}

/**
 * Returns all program calls in a command in the order of their execution, including those in wrappers such as `sudo`
 * and `timeout`, `bash -c`, `$(…)`, `find -exec`, functions, loops and here-documents. Keeps track of `cd` and
 * variables.
 */
export function readCommands(
  command: Command,
  folder: string,
  { dialect = systemDialect, readFile }: ReadingOptions = {},
): ShellCommand[] {
  const reader = new CommandReader(readFile, homeFolder())
  const context = { scope: new ShellScope([folder]), wrappers: [], isOuter: true, depth: 0 }
  if (typeof command === 'string') reader.read(command, dialect, context)
  else reader.readProgramCall(command, context)
  return reader.commands
}
