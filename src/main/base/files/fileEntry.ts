import { accessSync, constants, existsSync, readdirSync, statSync, type Dirent, type Stats } from 'node:fs'
import { dirname } from 'node:path'

/** Returns the state of a file or folder, following links; undefined if it doesn't exist or can't be read. */
export function entryAt(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false })
  } catch {
    return undefined
  }
}

export function isFolder(path: string): boolean {
  return entryAt(path)?.isDirectory() ?? false
}

export function isFile(path: string): boolean {
  return entryAt(path)?.isFile() ?? false
}

/** Whether the operating system allows the user to write to a path. */
export function canWrite(path: string): boolean {
  if (!existsSync(path)) return dirname(path) !== path && canWrite(dirname(path)) // the disk itself may be missing
  try {
    accessSync(path, constants.W_OK)
    return true
  } catch {
    return false
  }
}

/** Returns the entries of a folder; an empty list if it can't be read. Blocks, so it is meant for workers. */
export function entriesIn(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

/** Whether an error means that a file or folder doesn't exist. A link to itself leads nowhere, either. */
export function isMissing(error: unknown): boolean {
  const { code = '' } = (error ?? {}) as NodeJS.ErrnoException
  return ['ENOENT', 'ENOTDIR', 'ELOOP'].includes(code)
}

/** For `.catch(…)`: returns undefined if the file doesn't exist, and throws all other errors. */
export function ignoreMissing(error: unknown): undefined {
  if (!isMissing(error)) throw error
}
