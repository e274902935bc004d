import { readdirSync, statSync, type Dirent, type Stats } from 'node:fs'

/** What lies at a path, links followed; nothing where nothing can be read. */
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

/** What lies in a folder; nothing where nothing can be read. Only for threads, which may wait. */
export function entriesIn(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

/** Whether an error says that there is no such file or folder. */
export function isAbsent(error: unknown): boolean {
  const { code } = (error ?? {}) as NodeJS.ErrnoException
  return code === 'ENOENT' || code === 'ENOTDIR'
}

/** For `.catch(…)`: what isn't there answers undefined, any other failure stands. */
export function ignoreAbsent(error: unknown): undefined {
  if (!isAbsent(error)) throw error
}
