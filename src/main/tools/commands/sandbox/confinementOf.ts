import { existsSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { isFolder } from '../../../base/files/fileEntry'
import { isSubPath } from '../../../base/files/paths'
import { readsOutside } from '../reach/readsOutside'
import { findNeededAccess } from './findNeededAccess'
import { homeFolder } from '../../../base/program/appFolders'
import { privateTempFolder } from '../../../base/files/privateTempFolder'
import { onlyReads } from '../effects/callEffects'
import { effectsOf } from '../effects/effectsOf'
import { createsFolder } from '../effects/fileEffects'
import { processEffects } from '../effects/processEffects'
import { carefulGitFolder } from '../../../workspace/trust/gitThatOnlyLooks'
import type { Judgement } from '../guards/judgeCommand'
import { readCommands } from '../reading/readCommands'
import { scriptReader } from '../reading/scriptFiles'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { fixedFolder, placesOf } from '../reading/words/ShellWord'
import type { ConnectionDecision, MayConnect } from '../../registry/types'
import type { Command, CommandPlace } from '../types'
import type { Confinement } from './landlock'
import { canHoldConnections } from './connections/canHoldConnections'
import { holdConnections } from './connections/holdConnections'
import { createInAdvance, removeUnused } from './createInAdvance'
import {
  cacheFolders,
  cacheNotes,
  environmentSettings,
  closedFolders,
  containsClosed,
  repositoryFolders,
  secretFolderOf,
  sharedFolders,
  temporaryPlaces,
  withoutTemporary,
} from './places'
import { watchLaterPrograms } from './laterPrograms'
import { npmSettingsFor } from './npmSettings'
import { type AgreedCall, findAgreedCalls } from './outsideCalls'
import { offerOutsidePrograms, outsideFolder } from './outsideServer'
import { viewWithOwnCaches } from './ownCaches'
import { personalAccess } from './personalFolders'
import { sandboxState } from './sandbox'
import { socketAccess } from './socketAccess'
import { screen } from './wishes'

export interface CommandConfinement extends Confinement {
  /** Environment variables for the command. */
  settings: Record<string, string>
  /** The hosts to which the sandbox hasn't let the command connect, and what else the user hasn't allowed. */
  refusedHosts?: ReadonlyMap<string, ConnectionDecision>
  /** Whether the command may change nothing, because it seems to only look at something. */
  onlyReads: boolean
  /** Has to be called after the command has ended, or when it runs on in the background. */
  close(): Promise<void>
}

/**
 * Returns which files a command may read and change in the sandbox: the task's folders, temporary files, caches, and
 * what the user has allowed. Returns undefined if the command runs without the sandbox.
 */
export async function confinementOf(
  command: Command,
  place: CommandPlace,
  judgement: Judgement,
): Promise<CommandConfinement | undefined> {
  if (!(await sandboxState()).isOn) return undefined
  const { folder, workspace, allowedPaths = [], outputDir, permissions } = place
  const isAgreed = judgement.kind === 'ask' // otherwise the command would not be executed
  const permits = isAgreed ? judgement.permits : undefined
  const canChangeOutside = isAgreed || containsClosed(workspace) || permissions?.changes.length
  const commands = canChangeOutside ? readCommands(command, folder, { readFile: scriptReader(place) }) : []
  const own = readCommands(command, folder)
  const isLook = typeof command === 'string' && !isAgreed && onlyReads(own)
  const agreedCalls = findAgreedCalls(commands, place)
  const text = typeof command === 'string' ? command : [command.program, ...command.args].join(' ')
  const isOpen = await openPlaces(command, place)
  const changes = [...(permissions?.changes ?? []).filter(isOpen), ...(permits?.changes ?? [])]
  const reads = [...(permissions?.reads ?? []).filter(isOpen), ...(permits?.reads ?? [])]
  const created = [...(permits?.changes ?? []), ...newEntriesBy(commands)]
  const made = createInAdvance(created.filter((path) => !hasToBeNew(path, agreedCalls)))
  const held = (await canHoldConnections()) ? await holdConnections(place.mayConnect ?? refuseAll) : undefined
  const mayShow = held && (() => held.ask(screen))
  const outside = await offerOutsidePrograms({ calls: agreedCalls, changes, mayShow })
  const projects = [workspace, ...allowedPaths].filter((path) => !containsClosed(path))
  const named = own.flatMap(effectsOf).flatMap((effect) => ('places' in effect ? effect.places : []))
  const repositories = repositoryFolders(workspace)
  const putBack = isLook ? undefined : watchLaterPrograms({ projects, repositories, command: text, named })
  const sockets = socketAccess([...projects, ...outside.sockets], [...changes, ...reads])
  const mayEndOthers = isAgreed && commands.some((call) => processEffects(call).length > 0)
  const caches = cacheFolders(text)
  const changed = [workspace, ...allowedPaths, ...(outputDir ? [outputDir] : []), ...changes]
  const usesSsh = [...changes, ...reads].some((path) => basename(path) === '.ssh')
  const personal = personalAccess([workspace, ...allowedPaths, ...changes], reads)
  const npm = await npmSettingsFor(text, [...changes, ...reads])
  return {
    connections: held && { ...held.guard, sockets, mayEndOthers },
    viewOf: canHaveOwn(caches, { changed, usesSsh })
      ? await viewWithOwnCaches(outermost(caches), held !== undefined)
      : undefined,
    refusedHosts: held?.refused,
    settings: {
      ...environmentSettings(text, folder),
      ...npm.settings,
      ...loginSettings([...changes, ...reads]),
      ...outside.settings,
      ...(isLook && { TMPDIR: privateTempFolder('looks') }),
      // Without it, matplotlib connects to the screen even if a script only saves pictures.
      ...(!permissions?.hosts.includes(screen) && { MPLBACKEND: 'agg' }),
    },
    close: async () => {
      if (held) await putBack?.(held.ask)
      outside.close()
      held?.close()
      removeUnused(made)
    },
    onlyReads: isLook,
    writable: isLook
      ? ['/dev', privateTempFolder('looks'), privateTempFolder('folders')]
      : outermost([
          ...[workspace, ...allowedPaths, ...(outputDir ? [outputDir] : [])],
          ...repositories,
          ...changes,
          ...temporaryPlaces(),
          ...[...caches, ...cacheNotes()],
        ]),
    closed: [...closedFolders(), ...withoutTemporary(personal.closed)],
    // Access to the home folder doesn't include the secret folders in it, which need a separate consent.
    readable: [
      ...[...sharedFolders(), outsideFolder(), carefulGitFolder(), ...personal.readable, ...npm.readable],
      ...[...changes, ...reads].filter(secretFolderOf),
    ],
  }
}

/**
 * Returns a function that says whether a place that the user has allowed is open to a command. The keys that `git push`
 * may use aren't open to the tests that run after it.
 */
async function openPlaces(command: Command, place: CommandPlace): Promise<(path: string) => boolean> {
  const { reads = [], changes = [], openSecrets = [] } = place.permissions ?? {}
  if (![...reads, ...changes].some(secretFolderOf)) return () => true
  const own = readCommands(command, place.folder)
  const needed = await findNeededAccess(own, { ...place, permissions: undefined })
  const { permits } = needed ?? {}
  const used = [
    ...(permits?.reads ?? []),
    ...(permits?.changes ?? []),
    ...readsOutside(own, place),
    ...openSecrets,
  ]
  return (path) =>
    !secretFolderOf(path) || used.some((other) => isSubPath(path, other) || isSubPath(other, path))
}

/** Some programs fail if they can't read this file, even if they don't need a login. */
function loginSettings(open: readonly string[]): Record<string, string> {
  const logins = join(homeFolder(), '.netrc')
  return open.includes(logins) || !existsSync(logins) ? {} : { NETRC: '/dev/null' }
}

/**
 * Whether a command can have caches of its own: not if it is meant to change the user's, or works inside of them. SSH refuses
 * settings that belong to nobody, as those of the system seem to do in such a view.
 */
function canHaveOwn(
  caches: readonly string[],
  { changed, usesSsh }: { changed: readonly string[]; usesSsh: boolean },
): boolean {
  if (usesSsh && process.getuid?.() !== 0) return false
  return !caches.some((cache) => changed.some((path) => isSubPath(cache, path) || isSubPath(path, cache)))
}

const refuseAll: MayConnect = () => Promise.resolve('refused')

/** Returns the paths that commands write to in a folder to which the sandbox can't give access as a whole. */
function newEntriesBy(commands: readonly ShellCommand[]): string[] {
  return commands.flatMap((call) => {
    const places = effectsOf(call).flatMap((effect) => (effect.kind === 'write' ? effect.places : []))
    const entries = places.filter((path) => fixedFolder(path) === path && containsClosed(dirname(path)))
    return createsFolder(call) ? entries.map((path) => `${path.replace(/\/$/, '')}/`) : entries
  })
}

/** Whether a path is a link, a key or a copy of a folder: such a call would fail or do something else if it existed. */
function hasToBeNew(path: string, calls: readonly AgreedCall[]): boolean {
  return calls.some(({ name, args, folders, changes }) => {
    const copiesFolder = () => args.some((word) => placesOf(word, folders).some(isFolder))
    return changes.includes(path) && name !== 'mkdir' && (/^(?:ln|ssh-keygen)$/.test(name) || copiesFolder())
  })
}

/**
 * Removes folders that lie within another one. A command could have replaced them by a link, whose target would
 * become accessible.
 */
function outermost(places: readonly string[]): string[] {
  const paths = places.map((place) => resolve(place))
  return paths.filter((path) => !paths.some((other) => path.startsWith(`${other}/`)))
}
