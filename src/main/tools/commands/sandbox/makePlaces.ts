import { existsSync, mkdirSync, rmdirSync, rmSync, statSync, writeFileSync } from 'node:fs'

interface MadePlace {
  path: string
  changedAt: number
}

/**
 * Makes the files and folders that a command may make, since no right can be given for what isn't there. A folder's path
 * ends with "/".
 */
export function makePlaces(paths: readonly string[]): MadePlace[] {
  return paths.flatMap((path) => {
    if (existsSync(path)) return []
    try {
      if (path.endsWith('/')) mkdirSync(path, { recursive: true })
      else writeFileSync(path, '', { flag: 'wx' })
      return [{ path, changedAt: statSync(path).mtimeMs }]
    } catch {
      return [] // the command itself fails there, too, and says why
    }
  })
}

/** Removes those that the command has left as they were. */
export function removeUnused(places: readonly MadePlace[]): void {
  for (const { path, changedAt } of places) {
    try {
      if (statSync(path).mtimeMs !== changedAt) continue
      if (path.endsWith('/')) rmdirSync(path)
      else rmSync(path)
    } catch {
      // It has gone, or isn't empty.
    }
  }
}
