import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'

/** Returns the size of all files below a folder in bytes. Links are not followed, and unreadable files are ignored. */
export async function folderSize(folder: string): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const sizes = entries.map(async (entry) => {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) return folderSize(path)
    return entry.isFile() ? ((await stat(path).catch(() => undefined))?.size ?? 0) : 0
  })
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0)
}
