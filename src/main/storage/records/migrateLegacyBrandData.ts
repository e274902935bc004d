import { constants } from 'node:fs'
import { copyFile, mkdir, readdir, readlink, rename, symlink, lstat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { ignoreMissing } from '../../base/files/fileEntry'
import { MigrationRunner, type Migration } from './migrations'

const formerNames = ['mervane', 'rzd']

/** Files of the browser in these folders. They are large, and the program doesn't need them. */
const browserData =
  /cache|crashpad|^(blob_storage|cookies.*|indexeddb|local storage|network.*|partitions|preferences|service worker|session storage|singleton.*|\.migrations|logs)$/i

/** Copies once what earlier releases have stored under former names of the program. */
export async function migrateLegacyBrandData(userData: string): Promise<void> {
  await new MigrationRunner(userData).run([copyFormerData])
}

const copyFormerData: Migration = {
  id: 'former-brand-folders',
  async run(userData) {
    for (const name of formerNames) {
      const former = join(dirname(userData), name)
      for (const entry of await entriesOf(former))
        if (!browserData.test(entry)) await copyMissing(join(former, entry), join(userData, entry))
    }
  },
}

/** Copies what doesn't exist in the target yet, by way of a temporary name, so that no file is left incomplete. */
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
  return (await readdir(folder).catch(ignoreMissing)) ?? []
}

function exists(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    () => false,
  )
}
