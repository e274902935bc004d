import { randomBytes } from 'node:crypto'
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { userDataFolder } from '../program/appFolders'
import { isAbsent } from './fileEntry'

const notesFolder = () => join(userDataFolder(), 'unfinished-writes')

/**
 * Notes a temporary file outside the program's own folder that lies there until it replaces another: a program that is
 * killed then can't remove it, so the next start does. Answers how to forget it.
 */
export async function noteUnfinishedWrite(file: string): Promise<() => Promise<void>> {
  const note = join(notesFolder(), randomBytes(8).toString('hex'))
  const write = () => writeFile(note, file, { mode: 0o600 })
  // Without a note the write itself goes on.
  await write().catch(() => mkdir(notesFolder(), { recursive: true }).then(write, () => {}))
  return () => rm(note, { force: true }).catch(() => {})
}

export async function removeNotedWrites(): Promise<void> {
  for (const name of await readdir(notesFolder()).catch(() => [])) {
    const note = join(notesFolder(), name)
    const file = await readFile(note, 'utf8').catch(() => '')
    if (!file.endsWith('.tmp') || (await removeFormer(file))) await removeFormer(note)
  }
}

/** This run's own are about to be renamed. Answers whether it is gone. */
export async function removeFormer(file: string): Promise<boolean> {
  try {
    if ((await stat(file)).mtimeMs >= performance.timeOrigin) return false
    await rm(file)
  } catch (error) {
    return isAbsent(error) // else it is tried again next time
  }
  return true
}
