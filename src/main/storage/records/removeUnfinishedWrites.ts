import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { removeFormer, removeNotedWrites } from '../../base/files/unfinishedWrites'

/** What a killed program was writing lies beside the files that it would have replaced. */
export async function removeUnfinishedWrites(userData: string): Promise<void> {
  await removeNotedWrites()
  const database = join(userData, 'database')
  const entries = await readdir(database, { withFileTypes: true }).catch(() => [])
  const collections = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(database, name))
  const others = ['captures', 'knowledge', 'knowledge/docs'].map((name) => join(userData, name))
  for (const folder of [userData, ...others, database, ...collections])
    for (const name of await readdir(folder).catch(() => []))
      if (name.endsWith('.tmp')) await removeFormer(join(folder, name))
}
