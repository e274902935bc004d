import { resolve, sep } from 'node:path'

const metaFolders = new Set(['.npm', '.npm_logs', '.git', '.vscode', '.rezazevar'])

/** Whether a path lies where programs keep logs and notes of their own: copies of a project's files are there, never the project. */
export function isMetaOrLogDir(path: string | undefined): boolean {
  if (!path) return false
  const parts = resolve(path).split(sep)
  // Skills bring files and scripts along that are meant to be worked with.
  return parts.some((part, at) => metaFolders.has(part) && parts[at + 1] !== 'skills')
}
