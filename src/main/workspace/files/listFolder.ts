import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { SKIPPED_BY_TOOLS } from '../folders/skippedFolders'

interface FolderList {
  /** All entries found, of which `entries` holds the first ones. */
  total: number
  entries: string[]
}

/** Lists level by level, so that a short list shows the whole folder's shape. Links are not entered. */
export async function listFolder(options: {
  folder: string
  /** Levels below the folder; with 1 nothing is skipped. */
  depth: number
  limit: number
  /** Is asked about paths relative to the folder, with "/" between their parts. */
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
    return [] // a folder that may not be read, or that went meanwhile
  }
}
