import { resolve } from 'node:path'
import { changeTarget, readCommands } from './readCommands'
import type { ShellWord } from './shellTokens'

/** The folder that a command line leaves its shell in: later calls go on there. */
export function extractCommandFinalCwd(command: string, startFolder: string): string {
  return changesOf(command, startFolder)
    .filter(({ raw, text, isUnknown }) => raw !== '~' && text !== '-' && !isUnknown)
    .reduce((folder, { text }) => resolve(folder, text), startFolder)
}

function changesOf(command: string, folder: string): ShellWord[] {
  return readCommands(command, folder)
    .filter(({ name, isOuter }) => isOuter && (name === 'cd' || name === 'chdir'))
    .flatMap(({ args }) => changeTarget(args) ?? [])
}
