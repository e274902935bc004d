import { isUtf8 } from 'node:buffer'
import { relative, sep } from 'node:path'

/** A path as `fs` accepts it: a string, or bytes if a name is not valid UTF-8. */
export type FilePath = string | Buffer

const beyondAscii = /[\x80-\xff]/

/** Returns a path with one character per byte, which preserves every name. */
export function bytesOf(path: FilePath): string {
  return (typeof path === 'string' ? Buffer.from(path) : path).toString('latin1')
}

/** Returns such a path relative to a folder, with "/" on every system. */
export function bytesIn(folder: string, path: string): string {
  return bytesOf(relative(folder, path).split(sep).join('/'))
}

export function pathOf(bytes: string): FilePath {
  if (!beyondAscii.test(bytes)) return bytes
  const path = Buffer.from(bytes, 'latin1')
  return isUtf8(path) ? path.toString() : path
}

/** Returns the parent folders of a path, from the nearest to the root, which is an empty text. */
export function foldersAbove(path: string): string[] {
  const folders: string[] = []
  for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1))
    folders.push(path.slice(0, end))
  return path ? [...folders, ''] : folders
}
