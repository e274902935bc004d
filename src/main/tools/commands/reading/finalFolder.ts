import { isAbsolute, resolve } from 'node:path'
import { changeTarget, readCommands, type ShellCommand } from './readCommands'
import type { ShellWord } from './shellTokens'

/** The folder that a command line leaves its shell in: later calls go on there. */
export function extractCommandFinalCwd(command: string, startFolder: string): string {
  return changesOf(command).reduce((folder, { text }) => resolve(folder, text), startFolder)
}

/** The folders that a command line changes to by their full path. */
export function collectCdTargets(command: string): string[] {
  return changesOf(command)
    .filter(({ text }) => isAbsolute(text))
    .map(({ text }) => resolve(text))
}

/** The folder that a command line changes to before it does anything else. */
export function firstCdTarget(command: string): string | undefined {
  return targetsOf(readCommands(command, '/').slice(0, 1))[0]?.text
}

function changesOf(command: string): ShellWord[] {
  return targetsOf(readCommands(command, '/').filter(({ isOuter }) => isOuter))
}

function targetsOf(commands: ShellCommand[]): ShellWord[] {
  return commands
    .filter(({ name }) => name === 'cd' || name === 'chdir')
    .flatMap(({ args }) => changeTarget(args) ?? [])
    .filter(({ raw, text, isUnknown }) => raw !== '~' && text !== '-' && !isUnknown)
}
