import { appendFileSync, mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { isMissing } from '../../base/files/fileEntry'

/**
 * Appends text to a file that only the current user can read, and creates its folder if necessary. Writes
 * synchronously, so that the text is still there after a crash.
 */
export function appendPrivately(path: string, text: string): void {
  const write = () => appendFileSync(path, text, { mode: 0o600 })
  try {
    write()
  } catch (error) {
    if (!isMissing(error)) throw error
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
    write()
  }
}
