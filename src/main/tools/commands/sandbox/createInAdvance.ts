import { existsSync, mkdirSync, rmdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { secretFolderOf } from './places'

interface CreatedEntry {
  path: string
  changedAt: number
}

/**
 * Creates the files and folders that a command may create, because permissions can only be given for existing paths.
 * The path of a folder ends with "/".
 */
export function createInAdvance(paths: readonly string[]): CreatedEntry[] {
  return paths.flatMap((path) => {
    if (existsSync(path)) return []
    try {
      if (path.endsWith('/')) mkdirSync(path, { recursive: true, mode: secretFolderOf(path) ? 0o700 : 0o777 })
      else writeFileSync(path, '', { flag: 'wx' })
      return [{ path, changedAt: statSync(path).mtimeMs }]
    } catch {
      return [] // the command will fail with the same error
    }
  })
}

/** Removes those files and folders that the command hasn't changed. */
export function removeUnused(places: readonly CreatedEntry[]): void {
  for (const { path, changedAt } of places) {
    try {
      if (statSync(path).mtimeMs !== changedAt) continue
      if (path.endsWith('/')) rmdirSync(path)
      else rmSync(path)
    } catch {
      // It was deleted, or the folder isn't empty.
    }
  }
}
