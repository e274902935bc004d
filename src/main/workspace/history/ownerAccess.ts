import { access, chmod, constants, copyFile, lstat, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'

/**
 * Makes the folders of these files writable if they are not, along with the folders around them. The returned function
 * restores their permissions.
 */
export async function openFolders(files: readonly string[]): Promise<() => Promise<void>> {
  const opened = new Map<string, number>()
  const seen = new Set<string>()
  const open = async (folder: string) => {
    if (seen.has(folder)) return
    seen.add(folder)
    if (await hasAccess(folder, constants.W_OK | constants.X_OK)) return
    await open(dirname(folder))
    const found = await lstat(folder).catch(() => undefined) // missing, or in another user's folder
    if (!found?.isDirectory()) return
    const isOpen = await chmod(folder, found.mode | 0o700).then(
      () => true,
      () => false,
    )
    if (isOpen) opened.set(folder, found.mode)
  }
  for (const file of files) await open(dirname(file))
  return async () => {
    for (const [folder, mode] of [...opened].toReversed()) await chmod(folder, mode).catch(() => {}) // deleted meanwhile
  }
}

/** Reads a file even if its owner lacks the permission, which is added only while reading. */
export async function readAsOwner(path: string): Promise<Buffer> {
  const { mode } = await lstat(path)
  return asOwner(path, mode, () => readFile(path))
}

/** Copies a file even if its owner lacks the permission to read it. */
export async function copyAsOwner(from: string, to: string, mode: number): Promise<void> {
  await asOwner(from, mode, () => copyFile(from, to, constants.COPYFILE_FICLONE))
}

async function asOwner<Answer>(path: string, mode: number, read: () => Promise<Answer>): Promise<Answer> {
  if (await hasAccess(path, constants.R_OK)) return read()
  await chmod(path, mode | 0o400)
  return read().finally(() => chmod(path, mode))
}

function hasAccess(path: string, rights: number): Promise<boolean> {
  return access(path, rights).then(
    () => true,
    () => false,
  )
}
