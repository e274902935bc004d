import { resolve } from 'node:path'
import type { Judgement } from '../guards/judgeCommand'
import type { Command, CommandPlace } from '../types'
import type { Confinement } from './landlock'
import { makePlaces } from './makePlaces'
import {
  cacheFolders,
  placeSettings,
  closedFolders,
  repositoryFolders,
  secretFolderOf,
  sharedFolders,
  temporaryPlaces,
} from './places'
import { runsOutside } from './runsOutside'
import { sandboxState } from './sandbox'

export interface CommandConfinement extends Confinement {
  /** What was made so that the command can use it. */
  made: ReturnType<typeof makePlaces>
  /** Goes into its environment. */
  settings: Record<string, string>
}

/**
 * What a task's command may change and read: its folders, temporary places, caches, and what the user has allowed.
 * Undefined for a command that runs as the user's own programs do.
 */
export async function confinementOf(
  command: Command,
  { folder, workspace, allowedPaths = [], outputDir, permissions }: CommandPlace,
  judgement: Judgement,
): Promise<CommandConfinement | undefined> {
  if (!(await sandboxState()).isOn) return undefined
  const isAgreed = judgement.kind === 'ask' // or it wouldn't run
  const permits = isAgreed ? judgement.permits : undefined
  if (typeof command === 'string' && runsOutside(command, isAgreed)) return undefined
  const text = typeof command === 'string' ? command : [command.program, ...command.args].join(' ')
  const changes = [...(permissions?.changes ?? []), ...(permits?.changes ?? [])]
  const reads = [...(permissions?.reads ?? []), ...(permits?.reads ?? [])]
  return {
    made: makePlaces(permits?.changes ?? []),
    settings: placeSettings(text, folder),
    writable: outermost([
      ...[workspace, ...allowedPaths, ...(outputDir ? [outputDir] : [])],
      ...repositoryFolders(workspace),
      ...changes,
      ...temporaryPlaces(),
      ...cacheFolders(text),
    ]),
    closed: closedFolders(),
    // Who may read the home folder may not read the keys in it: they have a question of their own.
    readable: [...sharedFolders(), ...reads.filter(secretFolderOf)],
  }
}

/** Leaves out what lies in another of the folders: a command could have put a link there, which would open its target. */
function outermost(places: readonly string[]): string[] {
  const paths = places.map((place) => resolve(place))
  return paths.filter((path) => !paths.some((other) => path.startsWith(`${other}/`)))
}
