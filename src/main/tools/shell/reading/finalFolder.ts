import { isAbsolute, resolve } from 'node:path'
import { changeTarget, readCommands } from './readCommands'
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
  const isFirst = /^\s*cd\s/.test(command)
  return isFirst ? changesOf(command)[0]?.text : undefined
}

function changesOf(command: string): ShellWord[] {
  return readCommands(command, '/')
    .filter(({ name, isOuter }) => isOuter && (name === 'cd' || name === 'chdir'))
    .flatMap(({ args }) => changeTarget(args) ?? [])
    .filter(({ raw, text, isUnknown }) => raw !== '~' && text !== '-' && !isUnknown)
}
