import { readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { homeFolder } from '../program/appFolders'

/** A leading "~" and every "$HOME" become the home folder. */
export function expandHomePath(path: string): string {
  if (!path) return path
  const home = homeFolder()
  const expanded = path.replace(/\$HOME(?!\w)/g, () => home)
  if (expanded === '~') return home
  return expanded.startsWith('~/') || expanded.startsWith(`~${sep}`)
    ? join(home, expanded.slice(2))
    : expanded
}

/** Whether the path is the folder itself or lies below it, by its name and by where links lead. */
export function isSubPath(base: string, path: string): boolean {
  const folder = resolve(expandHomePath(base))
  const target = resolve(folder, expandHomePath(path))
  if (target === folder) return true
  const realFolder = realLocation(folder)
  const entry = join(realLocation(dirname(target)), basename(target))
  return isNamedInside(realFolder, entry) && isNamedInside(realFolder, realLocation(target))
}

/** Whether the path's own name says that it is the folder or lies below it, wherever links lead. */
export function isNamedInside(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

/** Where a file lies once links are followed, also when its last parts don't exist yet. A link to nothing stays one. */
export function realPathOf(path: string): string {
  return realLocation(path, 0)
}

/** The same for a folder entry itself, which may be a link. */
export function entryPathOf(path: string): string {
  return join(realPathOf(dirname(path)), basename(path))
}

/** Where a path leads in the end; `linksToNothing` is how many of those are followed. */
function realLocation(path: string, linksToNothing = 40): string {
  try {
    return realpathSync.native(path)
  } catch {
    const parent = dirname(path)
    if (parent === path) return path
    const realParent = realLocation(parent, linksToNothing)
    const target = linksToNothing > 0 ? linkTarget(path) : undefined
    return target === undefined
      ? join(realParent, basename(path))
      : realLocation(resolve(realParent, target), linksToNothing - 1)
  }
}

function linkTarget(path: string): string | undefined {
  try {
    return readlinkSync(path)
  } catch {
    return undefined // absent, or no link
  }
}
