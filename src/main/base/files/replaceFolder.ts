import { mkdtemp, rm, rmdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { ignoreMissing } from './fileEntry'
import { renamePatiently } from './renamePatiently'

/**
 * Deletes a folder completely or not at all. If `next` is given, that folder takes its place; if this fails, the old
 * folder is restored.
 */
export async function replaceFolder(folder: string, next?: string): Promise<void> {
  const aside = await mkdtemp(join(dirname(folder), '.removed-'))
  const old = join(aside, basename(folder)) // two levels down, where scans of the parent folder don't find it
  try {
    const hadOld = await renamePatiently(folder, old).then(() => true, ignoreMissing)
    if (next !== undefined)
      await renamePatiently(next, folder).catch(async (error: unknown) => {
        if (hadOld) await renamePatiently(old, folder)
        throw error
      })
    await rm(old, { recursive: true, force: true }).catch(() => {}) // it is no longer in the way
  } finally {
    await rmdir(aside).catch(() => {}) // fails if there is still something in it
  }
}
