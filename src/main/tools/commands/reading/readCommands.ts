import { homeFolder } from '../../../base/program/appFolders'
import type { Command } from '../types'
import { CommandReader } from './CommandReader'
import type { ReadFile } from './words/LineFiles'
import { systemDialect, type ShellCommand, type ShellDialect } from './words/ShellCommand'
import { ShellScope } from './words/ShellScope'

interface ReadingOptions {
  dialect?: ShellDialect
  /** Where it answers, the scripts that a command runs are read too. */
  readFile?: ReadFile
}

/**
 * Every program that a command starts, in order: behind wrappers such as `sudo` and `timeout`, inside
 * `bash -c`, `$(…)`, `find -exec`, functions, loops and here-documents. `cd` and variables are followed.
 */
export function readCommands(
  command: Command,
  folder: string,
  { dialect = systemDialect, readFile }: ReadingOptions = {},
): ShellCommand[] {
  const reader = new CommandReader(readFile, homeFolder())
  const around = { scope: new ShellScope([folder]), wrappers: [], isOuter: true, depth: 0 }
  if (typeof command === 'string') reader.read(command, dialect, around)
  else reader.readProgramCall(command, around)
  return reader.commands
}
