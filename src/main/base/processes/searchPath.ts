import { delimiter } from 'node:path'

const usualFolders = [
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
