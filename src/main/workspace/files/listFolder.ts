import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { SKIPPED_BY_TOOLS } from '../folders/skippedFolders'

interface FolderList {
  /** The number of all entries found; `entries` holds the first ones of them. */
  total: number
  entries: string[]
}

/**
 * Lists a folder level by level, so that a short list still shows the whole folder's structure. Links are not
 * followed.
 */
export async function listFolder(options: {
  folder: string
  /** How many levels to list. With 1, all entries are listed, generated folders too. */
  depth: number
  limit: number
  /** Whether to leave out an entry. The path is relative to the folder, with "/" as separator. */
  ignored: (path: string) => boolean
  signal?: AbortSignal
}): Promise<FolderList> {
  const { folder, depth, limit, ignored, signal } = options
  const list: FolderList = { total: 0, entries: [] }
  let level = ['']
  for (let left = depth; left > 0 && level.length > 0; left--) {
    const next: string[] = []
    for (const parent of level) {
      signal?.throwIfAborted()
      for (const entry of await readSorted(join(folder, parent), parent === '')) {
        const path = parent + entry.name
        if (ignored(path) || (depth > 1 && entry.isDirectory() && SKIPPED_BY_TOOLS.has(entry.name))) continue
        const shown = entry.isDirectory() ? `${path}/` : path
        if (list.total++ < limit) list.entries.push(shown)
        if (entry.isDirectory()) next.push(shown)
      }
    }
    level = next
  }
  return list
}

async function readSorted(folder: string, required: boolean): Promise<Dirent[]> {
  try {
    const entries = await readdir(folder, { withFileTypes: true })
    return entries.sort((a, b) => (a.name < b.name ? -1 : 1))
  } catch (error) {
    if (required) throw error
    return [] // a subfolder that can't be read, or was deleted meanwhile
  }
}
