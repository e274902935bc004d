import { randomBytes } from 'node:crypto'
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { userDataFolder } from '../program/appFolders'
import { isMissing } from './fileEntry'

const notesFolder = () => join(userDataFolder(), 'unfinished-writes')

/**
 * Records a temporary file outside the program's data folder. If the program is killed before the file is renamed,
 * the next start deletes it. Returns a function that removes the record.
 */
export async function recordUnfinishedWrite(file: string): Promise<() => Promise<void>> {
  const note = join(notesFolder(), randomBytes(8).toString('hex'))
  const write = () => writeFile(note, file, { mode: 0o600 })
  // If the record can't be written, the actual write still continues.
  await write().catch(() => mkdir(notesFolder(), { recursive: true }).then(write, () => {}))
  return () => rm(note, { force: true }).catch(() => {})
}

export async function removeUnfinishedFiles(): Promise<void> {
  for (const name of await readdir(notesFolder()).catch(() => [])) {
    const note = join(notesFolder(), name)
    const file = await readFile(note, 'utf8').catch(() => '')
    if (!file.endsWith('.tmp') || (await removeOlderFile(file))) await removeOlderFile(note)
  }
}

/** Deletes a file of an earlier run; files of this run are still in use. Returns whether it no longer exists. */
export async function removeOlderFile(file: string): Promise<boolean> {
  try {
    if ((await stat(file)).mtimeMs >= performance.timeOrigin) return false
    await rm(file)
  } catch (error) {
    return isMissing(error) // otherwise, the next start tries again
  }
  return true
}
