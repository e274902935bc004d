import { existsSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { canWrite } from '../../../base/files/fileEntry'
import { expandHomePath, isSubPath } from '../../../base/files/paths'
import type { Confinement } from './landlock'
import { containsClosed } from './places'

/** Messages of programs that access to a file was denied. */
const refusals = /permission denied|EACCES|Errno 13|权限不够|拒绝访问|拒绝权限/i
/** npm prints the path on a line of its own. */
const pathOfNpm = /^npm (?:error|ERR!) (?:path|dest) \//
/** Matches quoted texts, texts between colons, and texts that look like a path. */
const names = /(?<!\w)['"‘“]([^'"’”]+)['"’”]|(?:^|: |\s(?=[~./]))([^\s'":‘]+)(?=$|[:,;)]|\s)/g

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
    if (/^\/(?:proc|sys)\//.test(path)) return false
    if (isIn(closed, path)) return !isIn(readable, path)
    return isIn(writable, path) ? isNewBesideClosed(path) : canWrite(path)
  }
  const lines = output.split('\n')
  const isFromNpm = refusals.test(output)
  for (const [at, line] of lines.entries()) {
    if (line.length > 2000 || !(refusals.test(line) || (isFromNpm && pathOfNpm.test(line)))) continue
    // The text of a link isn't accessed.
    const named = Array.from(
      line.replace(/symlink '.*?' -> /, '').matchAll(names),
      ([, quoted, bare]) => quoted ?? bare ?? '',
    )
    const path = named
      .flatMap((name) => folders.map((folder) => resolve(folder, expandHomePath(name))))
      .find(isBlocked)
    // Python prints the call some lines before the path.
    const isFolder = /mkdir|makedirs|director|目录/i.test(lines.slice(Math.max(0, at - 3), at + 1).join(' '))
    if (path) return isFolder && !existsSync(path) ? `${path}/` : path
  }
  return undefined
}

/** Whether a path doesn't exist and would be next to a closed folder, where the sandbox allows nothing new. */
export const isNewBesideClosed = (path: string): boolean => !existsSync(path) && containsClosed(dirname(path))
