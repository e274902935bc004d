import { readlinkSync } from 'node:fs'

let known: string | undefined

/** Returns the file or terminal that this program prints to; undefined for a pipe or socket, or if it is unknown. */
export function standardOutputPath(): string | undefined {
  known ??= findPath()
  return known || undefined
}

function findPath(): string {
  try {
    const place = readlinkSync('/proc/self/fd/1')
    return place.startsWith('/') && place !== '/dev/null' ? place : ''
  } catch {
    return '' // only available on Linux
  }
}
