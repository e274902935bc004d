import { accessSync, constants, existsSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { expandHomePath, isSubPath } from '../../../base/files/paths'
import type { Confinement } from './landlock'

/** How programs say that the system has refused them a file. */
const refusals = /permission denied|EACCES|Errno 13|权限不够|拒绝访问|拒绝权限/i
/** The quoted words of a line, and those that stand between colons or look like a path. */
const names = /['"‘“]([^'"’”]+)['"’”]|(?:^|: |\s(?=[~./]))([^\s'":‘]+)(?=$|[:,;)]|\s)/g

/**
 * The place from which the sandbox has kept a command, as far as its output names one. A place that is closed to the
 * user, too, isn't meant: that failure has nothing to do with the sandbox. The path of a folder that was to be made ends
 * with "/".
 */
export function findBlocked(
  output: string,
  { writable, closed, readable }: Confinement,
  folders: readonly string[],
): string | undefined {
  const isIn = (places: readonly string[], path: string) => places.some((place) => isSubPath(place, path))
  const isBlocked = (path: string) => {
    if (isIn(writable, path) || isIn(['/proc', '/sys'], path)) return false
    return isIn(closed, path) ? !isIn(readable, path) : mayWrite(path)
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

/** Whether the system would let the user write there. */
export function mayWrite(path: string): boolean {
  if (!existsSync(path)) return mayWrite(dirname(path))
  try {
    accessSync(path, constants.W_OK)
    return true
  } catch {
    return false
  }
}
