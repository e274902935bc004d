import type { Dirent } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { BUILD_FOLDERS, PACKAGES_AND_CACHES } from '../folders/skippedFolders'

/** Hidden folders that no user sees as files, and that change without a command. */
const unseen = new Set(['.git', '.hg', '.svn', '.rezazevar', '.DS_Store'])
const isLeftOut = (name: string) => PACKAGES_AND_CACHES.has(name) || BUILD_FOLDERS.has(name)

/** How deep packages and build results are looked for, and how deep inside them. */
const maxDepth = 3
const maxDepthInside = 4
const maxEntries = 5000

/**
 * Whether something has changed since a time in the packages and build results that snapshots leave out. Only their
 * upper levels are read, because installs and builds replace whole folders.
 */
export async function hasHiddenChanges(folders: readonly string[], since: number): Promise<boolean> {
  let left = maxEntries
  const isNewer = async (path: string) => ((await lstat(path).catch(() => undefined))?.ctimeMs ?? 0) >= since
  const search = async (folder: string, depth: number, isInside: boolean): Promise<boolean> => {
    const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => [])
    const below: Dirent[] = []
    for (const entry of entries) {
      if (unseen.has(entry.name)) continue
      if (isInside && left-- > 0 && (await isNewer(join(folder, entry.name)))) return true
      if (entry.isDirectory()) below.push(entry)
    }
    if (depth === 0 || left <= 0) return false
    for (const { name } of below) {
      const isEntered = !isInside && isLeftOut(name)
      const path = join(folder, name)
      if (isEntered && (await isNewer(path))) return true
      if (await search(path, isEntered ? maxDepthInside : depth - 1, isInside || isEntered)) return true
    }
    return false
  }
  for (const folder of folders) if (await search(folder, maxDepth, false)) return true
  return false
}
