import { chmodSync, lstatSync, readdirSync, realpathSync, type Stats } from 'node:fs'
import { dirname, sep } from 'node:path'
import { isMissing } from '../../base/files/fileEntry'
import { pathOf } from './bytePaths'
import {
  hasMarkerFile,
  isIgnoredBuild,
  isPackageOrCache,
  readIgnoreRules,
  rulesAbove,
  type IgnoreRules,
} from './leftOut'

interface Walk {
  /** An absolute path. All paths here have one character per byte. */
  folder: string
  /** Paths relative to the folder; an empty text is the folder itself. */
  starts: readonly string[]
  /** The absolute path of the program's own data, which is skipped. */
  ownData: string
  /** Called for each file and link. Returns whether to continue. */
  onFile(path: string, stats: Stats): boolean
  /** Called for each folder that is entered, the first one included. */
  onFolder(path: string, stats: Stats): void
  /** Whether an earlier walk has entered this folder. If it has lost its permissions since, it is entered all the same. */
  wasEntered(path: string): boolean
  /** Called for each folder that is not entered, because it can't be read (`isRefused`) or isn't worth keeping. */
  onClosed(path: string, isRefused: boolean): void
}

/** Visits all files below a folder that are worth keeping. Returns false if `onFile` has stopped the walk. Blocks. */
export function walkFolder(options: Walk): boolean {
  const walk = { ...options, folder: withSlashes(options.folder), ownData: withSlashes(options.ownData) }
  const leadsOut = outsideTest(walk.folder)
  return walk.starts.every((start) => leadsOut(start) || visit(walk, start, rulesAbove(walk.folder, start)))
}

function visit(walk: Walk, path: string, rules: IgnoreRules): boolean {
  const name = path.slice(path.lastIndexOf('/') + 1)
  const place = path ? `${walk.folder}/${path}` : walk.folder
  const close = (isRefused: boolean) => {
    walk.onClosed(path, isRefused)
    return true
  }
  if (isPackageOrCache(name)) return close(false)
  const stats = statsAt(place)
  if (stats === 'refused') return close(true)
  if (!stats?.isDirectory()) return !isKept(stats) || walk.onFile(path, stats)
  if (place === walk.ownData || isIgnoredBuild(path, name, rules)) return close(false)
  let names = namesIn(place)
  const isUnlocked = names === 'refused' && walk.wasEntered(path) && setMode(place, stats.mode | 0o500)
  if (isUnlocked) names = namesIn(place)
  try {
    if (names === 'refused') return close(true)
    if (path && hasMarkerFile(names)) return close(false)
    walk.onFolder(path, stats)
    const below = path && `${path}/`
    const inside = names.includes('.gitignore') ? [...rules, ...readIgnoreRules(walk.folder, below)] : rules
    return names.every((name) => visit(walk, below + name, inside))
  } finally {
    if (isUnlocked) setMode(place, stats.mode)
  }
}

/** Returns false if the folder belongs to another user. */
function setMode(folder: string, mode: number): boolean {
  try {
    chmodSync(pathOf(folder), mode)
    return true
  } catch {
    return false
  }
}

/** Pipes, sockets and devices have no content to keep. */
function isKept(stats: Stats | undefined): stats is Stats {
  return stats !== undefined && (stats.isFile() || stats.isSymbolicLink())
}

function statsAt(place: string): Stats | undefined | 'refused' {
  try {
    return lstatSync(pathOf(place), { throwIfNoEntry: false })
  } catch {
    return 'refused'
  }
}

function namesIn(folder: string): string[] | 'refused' {
  try {
    return readdirSync(pathOf(folder), 'latin1')
  } catch (error) {
    return isMissing(error) ? [] : 'refused'
  }
}

/** Returns a function that says whether a path leads out of the folder by a link. */
function outsideTest(folder: string): (path: string) => boolean {
  const known = new Map<string, boolean>()
  return (path) => {
    if (!path) return false
    const parent = dirname(`${folder}/${path}`)
    if (!known.has(parent)) known.set(parent, realBytes(parent) !== parent)
    return known.get(parent)!
  }
}

function realBytes(path: string): string {
  try {
    return withSlashes(realpathSync.native(pathOf(path), 'latin1'))
  } catch {
    return path // the folder no longer exists, so nothing will be found there
  }
}

/** Windows accepts slashes, too, but returns paths with backslashes. */
const withSlashes = (path: string) => path.replaceAll(sep, '/')
