import { dirname, resolve, sep } from 'node:path'
import { isFile, isFolder } from '../../base/files/fileEntry'
import { expandHomePath } from '../../base/files/paths'
import { canBeWorkspace } from '../../workspace/folders/pathRules'

const quotedPath = /["'`“「]((?:~|[A-Za-z]:)?[\\/][^"'`”」\n]+)["'`”」]/g
const barePath = /(?<![\w:/\\.~-])(?:~|[A-Za-z]:)?[\\/][^\s"'`“”「」<>|*?，。；：！？、（）()]+/g

/** How the output of programs looks: a place in a stack, a line of a log or of a terminal, an error and what follows it. */
const programOutput = new RegExp(
  [
    String.raw`^\s*File ".+", line \d+`,
    String.raw`^\s*\[?(?:\d{4}[-/]\d\d[-/]\d\d[T ,]|[A-Z][a-z]{2} +\d+ )?\d\d:\d\d:\d\d`,
    String.raw`^\s*(?:[$#%>❯➜]|\S+@\S+.*?[$#%]) `,
    String.raw`npm (?:ERR!|error|WARN)`,
    String.raw`\b[\w.]*(?:Error|Exception|Warning)\b(?: \[\w+\])?:`,
    String.raw`\b(?:ERROR|WARN|WARNING|INFO|DEBUG|FATAL|E(?:NOENT|ACCES|PERM|EXIST|ISDIR|NOTDIR))\b`,
  ].join('|'),
)

/**
 * The existing folders that a goal names by an absolute path, files counting as the folders that hold them. Those in
 * the output of a program that was pasted don't count: nobody means to hand them over.
 */
export function foldersNamedIn(goal: string): string[] {
  const lines = goal.replace(/```[^]*?(?:```|$)/g, '\n').split('\n')
  const text = lines.map((line) => line.split(programOutput)[0]).join('\n')
  const quoted = [...text.matchAll(quotedPath)].map((match) => match[1] ?? '')
  const bare = [...text.replace(quotedPath, ' ').matchAll(barePath)].map((match) => match[0])
  const folders = [...quoted, ...bare].map(existingFolder).filter((folder) => folder !== undefined)
  return [...new Set(folders.map(projectFolderOf))].filter(canBeWorkspace)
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
