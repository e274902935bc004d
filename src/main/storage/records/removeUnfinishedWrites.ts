/*
 * Searches the user data folder, some fixed subfolders and every collection folder for names that
 * end in .tmp, one folder at a time without descending.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { removeOlderFile, removeUnfinishedFiles } from '../../base/files/unfinishedWrites'

/** Deletes temporary files that a killed program has left beside the files that it was writing. */
export async function removeUnfinishedWrites(userData: string): Promise<void> {
  await removeUnfinishedFiles()
  const database = join(userData, 'database')
  // Before the first record is stored there may be no such folder, which counts as empty.
  const entries = await readdir(database, { withFileTypes: true }).catch(() => [])
  const collections = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(database, name))
  const others = ['captures', 'knowledge', 'knowledge/docs'].map((name) => join(userData, name))
  // The ending alone doesn't decide, because a recent file may belong to a write in progress.
  for (const folder of [userData, ...others, database, ...collections])
    for (const name of await readdir(folder).catch(() => []))
      if (name.endsWith('.tmp')) await removeOlderFile(join(folder, name))
}
