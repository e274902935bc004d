import { isAbsolute, resolve } from 'node:path'
import { isFolder } from '../../../base/files/fileEntry'
import { isPathAllowed } from '../../../workspace/folders/pathRules'
import type { Command, CommandPlace } from '../types'
import { readCommands } from './readCommands'
import type { ShellCommand } from './ShellCommand'
import type { ShellWord } from './ShellWord'

/** Where the next command goes on when this one has succeeded: never outside, nor in a folder that has gone. */
export function folderAfter(command: Command, { folder, workspace, allowedPaths }: CommandPlace): string {
  const final = extractCommandFinalCwd(readCommands(command, folder), folder)
  const isUsable = (path: string) => isFolder(path) && isPathAllowed(path, workspace, allowedPaths)
  return [final, folder].find(isUsable) ?? workspace
}

/** The folder that a command leaves its shell in: later calls go on there. */
export function extractCommandFinalCwd(commands: readonly ShellCommand[], startFolder: string): string {
  return changesOf(commands).reduce((folder, { text }) => resolve(folder, text), startFolder)
}

/** The folders that a command changes to by their full path. */
export function collectCdTargets(commands: readonly ShellCommand[]): string[] {
  return changesOf(commands)
    .filter(({ text }) => isAbsolute(text))
    .map(({ text }) => resolve(text))
}

/** The folder that a command line changes to before it does anything else. */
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
