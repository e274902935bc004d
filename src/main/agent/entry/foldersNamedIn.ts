import { dirname, resolve, sep } from 'node:path'
import { isFile, isFolder } from '../../base/files/fileEntry'
import { expandHomePath } from '../../base/files/paths'
import { mayBeWorkedIn } from '../../workspace/folders/pathRules'
import { ownWords } from './ownWords'

const quotedPath = /["'`“「]((?:~|[A-Za-z]:)?[\\/][^"'`”」\n]+)["'`”」]/g
const barePath = /(?<![\w:/\\.~-])(?:~|[A-Za-z]:)?[\\/][^\s"'`“”「」<>|*?，。；：！？、（）()]+/g

/**
 * The existing folders that the user names, files counting as the folders that hold them. Those in an error that was
 * pasted into the goal don't count: nobody means to hand them over.
 */
export function foldersNamedIn(goal: string): string[] {
  const text = ownWords(goal)
  const quoted = [...text.matchAll(quotedPath)].map((match) => match[1] ?? '')
  const bare = [...text.replace(quotedPath, ' ').matchAll(barePath)].map((match) => match[0])
  const folders = [...quoted, ...bare].map(existingFolder).filter((folder) => folder !== undefined)
  return [...new Set(folders.map(projectFolderOf))].filter(mayBeWorkedIn)
}

/** Chinese text often follows a path without a blank. */
function existingFolder(named: string): string | undefined {
  const path = expandHomePath(named)
  for (let end = path.length; end > dirname(path).length; end--) {
    if (end < path.length && path.charCodeAt(end) < 128) continue
    const candidate = path.slice(0, end)
    if (isFolder(candidate)) return resolve(candidate)
    if (isFile(candidate)) return dirname(resolve(candidate))
  }
  return undefined
}

/** Logs, packages and repositories' own folders belong to the project around them. */
function projectFolderOf(folder: string): string {
  const parts = folder.split(sep)
  const inside = parts.findIndex((part) => part.startsWith('.') || part === 'node_modules')
  return inside < 0 ? folder : parts.slice(0, inside).join(sep) || sep
}
