import { isUtf8 } from 'node:buffer'

/** As `fs` takes it: a text, or bytes where a name is no valid text. */
export type FilePath = string | Buffer

const beyondAscii = /[\x80-\xff]/

/** One letter for each byte: a form that no name gets lost in. */
export function bytesOf(path: FilePath): string {
  return (typeof path === 'string' ? Buffer.from(path) : path).toString('latin1')
}

export function pathOf(bytes: string): FilePath {
  if (!beyondAscii.test(bytes)) return bytes
  const path = Buffer.from(bytes, 'latin1')
  return isUtf8(path) ? path.toString() : path
}
