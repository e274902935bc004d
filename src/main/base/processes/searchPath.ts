import { delimiter } from 'node:path'

/** None on Windows, where these names stand for folders of the current disk that any user may create. */
const usualFolders =
  process.platform === 'win32'
    ? []
    : [
        '/usr/local/bin',
        '/opt/homebrew/bin',
        '/usr/bin',
        '/bin',
        '/usr/sbin',
        '/sbin',
        '/usr/local/share/npm/bin',
      ]

/** Adds the usual folders of programs to a PATH value. */
export function extendSearchPath(path: string | undefined): string {
  return joinSearchPaths(path ?? '', usualFolders.join(delimiter))
}

export function joinSearchPaths(path: string, more: string): string {
  const folders = path.split(delimiter).filter(Boolean)
  const added = more.split(delimiter).filter((folder) => folder && !folders.includes(folder))
  return [...folders, ...added].join(delimiter)
}
