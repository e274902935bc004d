import { constants } from 'node:fs'
import { copyFile, mkdir, readdir, readlink, rename, symlink, lstat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { ignoreAbsent } from '../../base/files/fileEntry'
import { MigrationRunner, type Migration } from './migrations'

const formerNames = ['mervane', 'rzd']

/** What a browser shell kept there for itself: large, and of no use to the program. */
const browserData =
  /cache|crashpad|^(blob_storage|cookies.*|indexeddb|local storage|network.*|partitions|preferences|service worker|session storage|singleton.*|\.migrations|logs)$/i

/** Takes over, once, what earlier releases stored under the program's former names. */
export async function migrateLegacyBrandData(userData: string): Promise<void> {
  await new MigrationRunner(userData).run([takeOver])
}

const takeOver: Migration = {
  id: 'former-brand-folders',
  async run(userData) {
    for (const name of formerNames) {
      const former = join(dirname(userData), name)
      for (const entry of await entriesOf(former))
        if (!browserData.test(entry)) await copyMissing(join(former, entry), join(userData, entry))
    }
  },
}

/** Leaves alone whatever exists already, and never leaves half a file under its final name. */
async function copyMissing(from: string, to: string): Promise<void> {
  const source = await lstat(from)
  if (source.isDirectory()) {
    await mkdir(to, { recursive: true })
    for (const entry of await entriesOf(from)) await copyMissing(join(from, entry), join(to, entry))
    return
  }
  if (await exists(to)) return
  await mkdir(dirname(to), { recursive: true })
  if (source.isSymbolicLink()) await symlink(await readlink(from), to)
  if (!source.isFile()) return
  await copyFile(from, `${to}.tmp`, constants.COPYFILE_FICLONE)
  await rename(`${to}.tmp`, to)
}

async function entriesOf(folder: string): Promise<string[]> {
  return (await readdir(folder).catch(ignoreAbsent)) ?? []
}

function exists(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    () => false,
  )
}
