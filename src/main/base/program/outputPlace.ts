import { readlinkSync } from 'node:fs'

let known: string | undefined

/** The file or terminal that this program prints to, as far as the system tells; a pipe or socket has no place. */
export function outputPlace(): string | undefined {
  known ??= findPlace()
  return known || undefined
}

function findPlace(): string {
  try {
    const place = readlinkSync('/proc/self/fd/1')
    return place.startsWith('/') && place !== '/dev/null' ? place : ''
  } catch {
    return '' // only Linux tells it
  }
}
