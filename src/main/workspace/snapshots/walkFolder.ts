import { lstatSync, readdirSync, realpathSync, type Stats } from 'node:fs'
import { dirname } from 'node:path'
import { isAbsent } from '../../base/files/fileEntry'
import { pathOf } from './bytePaths'
import { isIgnoredBuild, isMarked, isNeverKept, readIgnoreRules, type IgnoreRules } from './leftOut'

interface Walk {
  /** Absolute. As all paths here with one letter a byte. */
  folder: string
  /** Below the folder; the empty path is the folder itself. */
  starts: readonly string[]
  /** An absolute path that is passed by: the program's own data. */
  ownData: string
  /** Gets each file and link, and says whether to go on. */
  onFile(path: string, stats: Stats): boolean
  /** Gets each folder below that is looked into. */
  onFolder(path: string, stats: Stats): void
  /** Gets each folder whose content isn't looked at: it is of no worth, or may not be read. */
  onClosed(path: string, isRefused: boolean): void
}

/** Passes all files below a folder whose loss would hurt, until told to stop; then it answers false. Blocks. */
export function walkFolder(walk: Walk): boolean {
  const leadsOut = outsideTest(walk.folder)
  return walk.starts.every((start) => leadsOut(start) || visit(walk, start, []))
}

function visit(walk: Walk, path: string, rules: IgnoreRules): boolean {
  const name = path.slice(path.lastIndexOf('/') + 1)
  const place = path ? `${walk.folder}/${path}` : walk.folder
  const close = (isRefused: boolean) => {
    walk.onClosed(path, isRefused)
    return true
  }
  if (isNeverKept(name)) return close(false)
  const stats = statsAt(place)
  if (stats === 'refused') return close(true)
  if (!stats?.isDirectory()) return !isKept(stats) || walk.onFile(path, stats)
  if (place === walk.ownData || isIgnoredBuild(path, name, rules)) return close(false)
  const names = namesIn(place)
  if (names === 'refused') return close(true)
  if (path && isMarked(names)) return close(false)
  if (path) walk.onFolder(path, stats)
  const below = path && `${path}/`
  const inside = names.includes('.gitignore') ? [...rules, ...readIgnoreRules(walk.folder, below)] : rules
  return names.every((name) => visit(walk, below + name, inside))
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
    return isAbsent(error) ? [] : 'refused'
  }
}

/** Whether a link on the way to a path leads elsewhere. */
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
    return realpathSync.native(pathOf(path), 'latin1')
  } catch {
    return path // gone: nothing will be found there
  }
}
