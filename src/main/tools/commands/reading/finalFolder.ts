import { isAbsolute, resolve } from 'node:path'
import { readCommands } from './readCommands'
import type { ShellCommand } from './words/ShellCommand'
import type { ShellWord } from './words/ShellWord'

/** Returns the shell's working directory after a command, as far as the command line shows it. */
export function extractCommandFinalCwd(commands: readonly ShellCommand[], startFolder: string): string {
  return changesOf(commands).reduce((folder, { text }) => resolve(folder, text), startFolder)
}

/** Returns the absolute paths that a command changes to. */
export function collectCdTargets(commands: readonly ShellCommand[]): string[] {
  return changesOf(commands)
    .filter(({ text }) => isAbsolute(text))
    .map(({ text }) => resolve(text))
}

/** Returns the target of a `cd` at the beginning of a command line. */
export function firstCdTarget(line: string): string | undefined {
  return targetsOf(readCommands(line, '/').slice(0, 1))[0]?.text
}

function changesOf(commands: readonly ShellCommand[]): ShellWord[] {
  return targetsOf(commands.filter(({ isOuter }) => isOuter))
}

function targetsOf(commands: readonly ShellCommand[]): ShellWord[] {
  return commands
    .filter(({ name }) => name === 'cd' || name === 'chdir')
    .flatMap(({ args }) => args.find(({ text }) => !/^(?:-.|\/d$)/i.test(text)) ?? [])
    .filter(({ raw, text, isUnknown }) => raw !== '~' && text !== '-' && !isUnknown)
}
