import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { entriesOf, isPersonalFolder } from './exploreProjectContext'

/** Looks at so many files at most: of a large project the upper levels tell enough. */
const mostLooked = 5000

/** The files in a folder that were made, changed or moved there since a time, as far as an agent's searches look. */
export async function findNewFiles(folder: string, since: number): Promise<string[]> {
  const found: string[] = []
  const folders = folder ? [folder] : []
  let looked = 0
  for (const place of folders) {
    const entries = await entriesOf(place)
    looked += entries.length
    if (looked > mostLooked) break
    const times = entries.map(async (entry) => {
      const path = join(place, entry.name)
      // A copied or moved file may keep the date of its content.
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
