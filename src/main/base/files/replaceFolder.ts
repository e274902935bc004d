import { mkdtemp, rename, rm, rmdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { ignoreAbsent } from './fileEntry'

/**
 * Deletes a folder, whole or not at all. The next one, if there is one, takes its place; when that fails, the old
 * one is back.
 */
export async function replaceFolder(folder: string, next?: string): Promise<void> {
  const aside = await mkdtemp(join(dirname(folder), '.removed-'))
  const old = join(aside, basename(folder)) // two levels down, where no scan finds it
  try {
    const hadOld = await rename(folder, old).then(() => true, ignoreAbsent)
    if (next !== undefined)
      await rename(next, folder).catch(async (error: unknown) => {
        if (hadOld) await rename(old, folder)
        throw error
      })
    await rm(old, { recursive: true, force: true }).catch(() => {}) // it is out of the way
  } finally {
    await rmdir(aside).catch(() => {}) // what is still in it stays
  }
}
