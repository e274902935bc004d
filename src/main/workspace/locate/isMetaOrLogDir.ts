import { resolve, sep } from 'node:path'

const metaFolders = new Set(['.npm', '.npm_logs', '.git', '.vscode', '.rezazevar'])

/** Whether a path lies where programs keep logs and notes of their own: copies of a project's files are there, never the project. */
export function isMetaOrLogDir(path: string | undefined): boolean {
  return (
    Boolean(path) &&
    resolve(path!)
      .split(sep)
      .some((part) => metaFolders.has(part))
  )
}
