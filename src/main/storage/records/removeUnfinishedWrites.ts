import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'

/** What a killed program was writing lies beside the files that it would have replaced. */
export async function removeUnfinishedWrites(userData: string): Promise<void> {
  const database = join(userData, 'database')
  const entries = await readdir(database, { withFileTypes: true }).catch(() => [])
  const collections = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(database, name))
  for (const folder of [userData, join(userData, 'captures'), database, ...collections])
    for (const name of await readdir(folder).catch(() => []))
      if (name.endsWith('.tmp')) await removeFormer(join(folder, name)).catch(() => {}) // tried again next time
}

/** This run's own are about to be renamed. */
async function removeFormer(file: string): Promise<void> {
  const { mtimeMs } = await stat(file)
  if (mtimeMs < performance.timeOrigin) await rm(file)
}
