import { constants } from 'node:fs'
import { type FileHandle, open, readlink } from 'node:fs/promises'
import { dirname } from 'node:path'

/** Throws if a file may not be used. */
export type CheckPlace = (path: string) => void

/**
 * Opens a file for reading. `checkPlace` receives the path of the file that was really opened, because another program may
 * have replaced a folder by a link since the path was checked. Only Linux tells that path.
 */
export async function withOpened<Result>(
  path: string,
  checkPlace: CheckPlace | undefined,
  work: (file: FileHandle) => Promise<Result>,
): Promise<Result> {
  const file = await open(path)
  try {
    if (process.platform === 'linux') checkPlace?.(await readlink(`/proc/self/fd/${file.fd}`))
    return await work(file)
  } finally {
    await file.close()
  }
}

/**
 * Opens the folder of a path that contains no links, and passes on another name of it that leads to this folder even if a
 * link takes its place. Fails if that has already happened. On other systems than Linux it is the same name.
 */
export async function inOpenedFolder<Result>(
  path: string,
  work: (folder: string) => Promise<Result>,
): Promise<Result> {
  const folder = dirname(path)
  if (process.platform !== 'linux') return work(folder)
  const handle = await open(folder, constants.O_DIRECTORY)
  const opened = `/proc/self/fd/${handle.fd}`
  try {
    if ((await readlink(opened)) !== folder) throw new Error(linkText(path))
    return await work(opened)
  } catch (error) {
    if (error instanceof Error) error.message = error.message.replaceAll(opened, folder)
    throw error
  } finally {
    await handle.close()
  }
}

export const linkText = (path: string): string => `链接指向允许的目录之外，已拒绝：${path}`
