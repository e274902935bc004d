import { dirname, resolve, sep } from 'node:path'
import { isFile, isFolder } from '../../base/files/fileEntry'
import { expandHomePath } from '../../base/files/paths'
import { canBeWorkspace } from '../../workspace/folders/pathRules'

const quotedPath = /["'`“「]((?:~|[A-Za-z]:)?[\\/][^"'`”」\n]+)["'`”」]/g
const barePath = /(?<![\w:/\\.~-])(?:~|[A-Za-z]:)?[\\/][^\s"'`“”「」<>|*?，。；：！？、（）()]+/g

/** Matches program output: stack frames, log lines, shell prompts and error messages. */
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
 * Returns the existing folders that a goal mentions by absolute path; for a file, its folder. Paths in pasted program
 * output are ignored, because the user doesn't mean to grant access to them.
 */
export function foldersNamedIn(goal: string): string[] {
  const lines = goal.replace(/```[^]*?(?:```|$)/g, '\n').split('\n')
  const text = lines.map((line) => line.split(programOutput)[0]).join('\n')
  const quoted = [...text.matchAll(quotedPath)].map((match) => match[1] ?? '')
  const bare = [...text.replace(quotedPath, ' ').matchAll(barePath)].map((match) => match[0])
  const folders = [...quoted, ...bare].map(existingFolder).filter((folder) => folder !== undefined)
  return [...new Set(folders.map(projectFolderOf))].filter(canBeWorkspace)
}

/** Returns the existing folder at the beginning of a match. Chinese text often follows a path without a space. */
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

/** Returns the project folder around hidden folders and `node_modules`. */
function projectFolderOf(folder: string): string {
  const parts = folder.split(sep)
  const inside = parts.findIndex((part) => part.startsWith('.') || part === 'node_modules')
  return inside < 0 ? folder : parts.slice(0, inside).join(sep) || sep
}
