import { readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, normalize, relative, resolve, sep } from 'node:path'
import { homeFolder } from './appFolders'
import { getDefaultWorkspacePath } from './defaultWorkspace'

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

/**
 * The absolute form of a path. A relative one is taken from `base`, else from the default workspace,
 * and must not leave it: then this throws the text for the user.
 */
export function resolveFilePath(path: string, base?: string): string {
  const expanded = expandHomePath(path)
  if (isAbsolute(expanded)) return normalize(expanded)
  const folder = resolve(expandHomePath(base || getDefaultWorkspacePath()))
  if (!isSubPath(folder, expanded)) throw new Error(outsideWorkspaceText(path, folder))
  return resolve(folder, expanded)
}

/** Whether the path is the folder itself or lies below it, by its name and by where links lead. */
export function isSubPath(base: string, path: string): boolean {
  const folder = resolve(expandHomePath(base))
  const target = resolve(folder, expandHomePath(path))
  if (target === folder) return true
  const realFolder = realLocation(folder)
  const entry = join(realLocation(dirname(target)), basename(target))
  return contains(realFolder, entry) && contains(realFolder, realLocation(target))
}

/** Whether the path lies in the workspace (the default one when none is given) or in an allowed folder. */
export function isPathAllowed(
  path: string,
  workspace: string | undefined,
  allowed: readonly string[] = [],
): boolean {
  const folder = resolve(expandHomePath(workspace || getDefaultWorkspacePath()))
  const target = resolve(folder, expandHomePath(path))
  return [folder, ...allowed.filter(Boolean)].some((inside) => isSubPath(inside, target))
}

/** What every tool answers for a path that it may not touch. The tool loop looks for "超出工作区" in it. */
export function outsideWorkspaceText(path: string, workspace: string): string {
  return `路径超出工作区范围，已拒绝执行：${path}（当前工作区：${workspace}）`
}

function contains(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

/** Where a path really lies, also when its last parts don't exist yet or are a link to nothing. */
function realLocation(path: string, followed = 0): string {
  try {
    return realpathSync.native(path)
  } catch {
    const parent = dirname(path)
    if (parent === path) return path
    const realParent = realLocation(parent, followed)
    const target = followed < 40 ? linkTarget(path) : undefined
    return target === undefined
      ? join(realParent, basename(path))
      : realLocation(resolve(realParent, target), followed + 1)
  }
}

function linkTarget(path: string): string | undefined {
  try {
    return readlinkSync(path)
  } catch {
    return undefined // absent, or no link
  }
}
