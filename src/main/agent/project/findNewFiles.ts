import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { entriesOf, isPersonalFolder } from './exploreProjectContext'

/** The search stops after this many entries. */
const maxEntries = 5000

/** Returns the files in a folder that were created, changed or moved there after `since` (in ms). */
export async function findNewFiles(folder: string, since: number): Promise<string[]> {
  const found: string[] = []
  const folders = folder ? [folder] : []
  let entryCount = 0
  for (const place of folders) {
    const entries = await entriesOf(place)
    entryCount += entries.length
    if (entryCount > maxEntries) break
    const times = entries.map(async (entry) => {
      const path = join(place, entry.name)
      // Compare ctime, because a copied or moved file may keep its old mtime.
      if (entry.isFile()) {
        const file = await lstat(path).catch(() => undefined)
        return file && file.ctimeMs > since ? path : []
      }
      if (entry.isDirectory() && !isPersonalFolder(folder)) folders.push(path)
      return []
    })
    found.push(...(await Promise.all(times)).flat())
  }
  return found
}
