import { accessSync, constants, existsSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { expandHomePath, isSubPath } from '../../../base/files/paths'
import type { Confinement } from './landlock'

/** Messages of programs that access to a file was denied. */
const refusals = /permission denied|EACCES|Errno 13|权限不够|拒绝访问|拒绝权限/i
/** Matches quoted texts, texts between colons, and texts that look like a path. */
const names = /['"‘“]([^'"’”]+)['"’”]|(?:^|: |\s(?=[~./]))([^\s'":‘]+)(?=$|[:,;)]|\s)/g

/**
 * Returns the path that the sandbox has blocked, if the command's output contains it. Paths that the user can't
 * access either are ignored, because the sandbox isn't the reason then. The path of a folder that couldn't be created
 * ends with "/".
 */
export function findBlockedPath(
  output: string,
  { writable, closed, readable }: Confinement,
  folders: readonly string[],
): string | undefined {
  const isIn = (places: readonly string[], path: string) => places.some((place) => isSubPath(place, path))
  const isBlocked = (path: string) => {
    if (isIn(writable, path) || isIn(['/proc', '/sys'], path)) return false
    return isIn(closed, path) ? !isIn(readable, path) : canWrite(path)
  }
  for (const line of output.split('\n')) {
    if (line.length > 2000 || !refusals.test(line)) continue
    const named = Array.from(line.matchAll(names), ([, quoted, bare]) => quoted ?? bare ?? '')
    const path = named
      .flatMap((name) => folders.map((folder) => resolve(folder, expandHomePath(name))))
      .find(isBlocked)
    if (path) return /mkdir|director|目录/i.test(line) && !existsSync(path) ? `${path}/` : path
  }
  return undefined
}

/** Whether the operating system allows the user to write to a path. */
export function canWrite(path: string): boolean {
  if (!existsSync(path)) return canWrite(dirname(path))
  try {
    accessSync(path, constants.W_OK)
    return true
  } catch {
    return false
  }
}
