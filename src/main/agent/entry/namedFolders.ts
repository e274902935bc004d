import { dirname, parse, resolve, sep } from 'node:path'
import { getAppRoot, homeFolder, userDataFolder } from '../../base/program/appFolders'
import { isFile, isFolder } from '../../base/files/fileEntry'
import { expandHomePath, isSubPath } from '../../base/files/paths'

const quotedPath = /["'`“「]((?:~|[A-Za-z]:)?[\\/][^"'`”」\n]+)["'`”」]/g
const barePath = /(?<![\w:/\\.~-])(?:~|[A-Za-z]:)?[\\/][^\s"'`“”「」<>|*?，。；：！？、（）()]+/g

/** The existing folders that a text names, files counting as the folders that hold them. */
export function foldersNamedIn(text: string): string[] {
  const quoted = [...text.matchAll(quotedPath)].map((match) => match[1] ?? '')
  const bare = [...text.replace(quotedPath, ' ').matchAll(barePath)].map((match) => match[0])
  const folders = [...quoted, ...bare].map(existingFolder).filter((folder) => folder !== undefined)
  return [...new Set(folders.map(projectFolderOf))].filter(mayBeWorkedIn)
}

/**
 * Whether a task may be given a folder for its work: an error text that was pasted into a goal names
 * folders too, and nobody means to hand over the whole home folder.
 */
export function mayBeWorkedIn(folder: string): boolean {
  const path = resolve(folder)
  const isSystemFolder = systemFolders.some((system) => isSubPath(system, path))
  const holdsHome = isSubPath(path, homeFolder())
  const own = [getAppRoot(), userDataFolder()].filter((program) => program !== undefined)
  const isOwn = own.some((program) => isSubPath(program, path))
  const isHidden = path.split(sep).some((part) => part.startsWith('.'))
  return path !== parse(path).root && !isSystemFolder && !holdsHome && !isOwn && !isHidden
}

const systemFolders =
  process.platform === 'win32'
    ? [
        process.env.SystemRoot ?? 'C:\\Windows',
        'C:\\Program Files',
        'C:\\Program Files (x86)',
        'C:\\ProgramData',
      ]
    : [
        '/bin',
        '/boot',
        '/dev',
        '/etc',
        '/lib',
        '/proc',
        '/run',
        '/sbin',
        '/sys',
        '/usr',
        '/System',
        '/Library',
        '/private/etc',
      ]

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
