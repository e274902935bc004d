import { copyFile, mkdir, readdir, realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'

/** Copies a folder without its hidden entries. Links are followed, except those to a parent folder. */
export async function copyPlugin(from: string, to: string, above: readonly string[] = []): Promise<void> {
  const place = await realpath(from)
  if (above.includes(place)) return
  await mkdir(to, { recursive: true })
  for (const name of await readdir(from)) {
    if (name.startsWith('.')) continue
    const path = join(from, name)
    const entry = await stat(path)
    if (entry.isDirectory()) await copyPlugin(path, join(to, name), [...above, place])
    else if (entry.isFile()) await copyFile(path, join(to, name))
  }
}
