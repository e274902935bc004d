import { resolve } from 'node:path'
import type { Judgement } from '../guards/judgeCommand'
import type { Command, CommandPlace } from '../types'
import type { Confinement } from './landlock'
import { createInAdvance } from './createInAdvance'
import {
  cacheFolders,
  environmentSettings,
  closedFolders,
  repositoryFolders,
  secretFolderOf,
  sharedFolders,
  temporaryPlaces,
} from './places'
import { runsOutside } from './runsOutside'
import { sandboxState } from './sandbox'

export interface CommandConfinement extends Confinement {
  /** Files and folders that were created in advance, so that the command can use them. */
  made: ReturnType<typeof createInAdvance>
  /** Environment variables for the command. */
  settings: Record<string, string>
}

/**
 * Returns which files a command may read and change in the sandbox: the task's folders, temporary files, caches, and
 * what the user has allowed. Returns undefined if the command runs without the sandbox.
 */
export async function confinementOf(
  command: Command,
  { folder, workspace, allowedPaths = [], outputDir, permissions }: CommandPlace,
  judgement: Judgement,
): Promise<CommandConfinement | undefined> {
  if (!(await sandboxState()).isOn) return undefined
  const isAgreed = judgement.kind === 'ask' // otherwise the command would not be executed
  const permits = isAgreed ? judgement.permits : undefined
  if (typeof command === 'string' && runsOutside(command, isAgreed)) return undefined
  const text = typeof command === 'string' ? command : [command.program, ...command.args].join(' ')
  const changes = [...(permissions?.changes ?? []), ...(permits?.changes ?? [])]
  const reads = [...(permissions?.reads ?? []), ...(permits?.reads ?? [])]
  return {
    made: createInAdvance(permits?.changes ?? []),
    settings: environmentSettings(text, folder),
    writable: outermost([
      ...[workspace, ...allowedPaths, ...(outputDir ? [outputDir] : [])],
      ...repositoryFolders(workspace),
      ...changes,
      ...temporaryPlaces(),
      ...cacheFolders(text),
    ]),
    closed: closedFolders(),
    // Access to the home folder doesn't include the secret folders in it, which need a separate consent.
    readable: [...sharedFolders(), ...reads.filter(secretFolderOf)],
  }
}

/**
 * Removes folders that lie within another one. A command could have replaced them by a link, whose target would
 * become accessible.
 */
function outermost(places: readonly string[]): string[] {
  const paths = places.map((place) => resolve(place))
  return paths.filter((path) => !paths.some((other) => path.startsWith(`${other}/`)))
}
