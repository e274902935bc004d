import { homeFolder } from '../../../base/program/appFolders'
import type { Command } from '../types'
import { CommandReader, type ReadFile } from './CommandReader'
import { programName, systemDialect, type ShellCommand, type ShellDialect } from './ShellCommand'
import { ShellScope } from './ShellScope'
import { plainWord } from './ShellWord'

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
  if (typeof command !== 'string') {
    const { program, args, code } = command
    const words = args.map((text) => plainWord(text))
    const call = { name: programName(program), args: words, script: code }
    return [{ ...call, wrappers: [], redirects: [], folders: [folder], isOuter: true }]
  }
  const reader = new CommandReader(readFile, homeFolder())
  reader.read(command, dialect, { scope: new ShellScope([folder]), wrappers: [], isOuter: true, depth: 0 })
  return reader.commands
}
