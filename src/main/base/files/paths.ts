import { readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { homeFolder } from '../program/appFolders'

/** Replaces a leading "~" and every "$HOME" by the home folder. */
export function expandHomePath(path: string): string {
  if (!path) return path
  const home = homeFolder()
  const expanded = path.replace(/\$HOME(?!\w)/g, () => home)
  if (expanded === '~') return home
  return expanded.startsWith('~/') || expanded.startsWith(`~${sep}`)
    ? join(home, expanded.slice(2))
    : expanded
}

/** Replaces the home folder at the start of a path by "~", to show it to the user. */
export function shortPath(path: string): string {
  const home = homeFolder()
  if (!isNamedInside(home, path)) return path
  return ['~', ...relative(home, path).split(sep)].filter(Boolean).join('/')
}

/** Whether a path is a folder or lies below it, both by its name and after resolving links. */
export function isSubPath(base: string, path: string): boolean {
  const folder = resolve(expandHomePath(base))
  const target = resolve(folder, expandHomePath(path))
  if (target === folder) return true
  const realFolder = realLocation(folder)
  const entry = join(realLocation(dirname(target)), basename(target))
  return isNamedInside(realFolder, entry) && isNamedInside(realFolder, realLocation(target))
}

/** Whether a path is a folder or lies below it by its name alone, without resolving links. */
export function isNamedInside(folder: string, path: string): boolean {
  const relativePath = relative(folder, path)
  return relativePath !== '..' && !relativePath.startsWith(`..${sep}`) && !isAbsolute(relativePath)
}

/** Returns the deepest folder that contains all files, or the root of the first one's disk. */
export function commonFolder([first = '', ...others]: readonly string[]): string {
  const folders = foldersUpFrom(dirname(first))
  return folders.find((folder) => others.every((path) => isNamedInside(folder, path))) ?? folders.at(-1)!
}

/** Returns a folder and all folders above it, up to the root of its disk. */
export function foldersUpFrom(folder: string): string[] {
  const parent = dirname(folder)
  return parent === folder ? [folder] : [folder, ...foldersUpFrom(parent)]
}

/** Resolves all links in a path, whose last parts may not exist yet. A link to a missing file is not resolved. */
export function realPathOf(path: string): string {
  return realLocation(path, 0)
}

/** Resolves the links in the parent folders of a path, but not the path itself, which may be a link. */
export function entryPathOf(path: string): string {
  return join(realPathOf(dirname(path)), basename(path))
}

/** Linux allows no longer paths. Longer texts with slashes in commands are something else, such as pictures. */
const maxPathLength = 4096

/** Resolves all links in a path. `linksToNothing` is how many links to missing files are followed. */
function realLocation(path: string, linksToNothing = 40): string {
  if (path.length > maxPathLength) {
    const short = resolve(path)
    return short.length > maxPathLength ? short : realLocation(short, linksToNothing)
  }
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
    return undefined // doesn't exist, or isn't a link
  }
}
