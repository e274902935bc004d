import { tmpdir } from 'node:os'
import { entryAt } from '../../../base/files/fileEntry'
import { isPathAllowed } from '../../../workspace/folders/pathRules'
import { readTextOf } from '../projectFiles'
import type { CommandPlace } from '../types'

const maxScriptBytes = 300_000

/**
 * Returns a function that reads the scripts in the task's folders and temporary folders. Installed packages aren't
 * read.
 */
export function scriptReader({ workspace, allowedPaths }: CommandPlace) {
  return (path: string): string | undefined => {
    if (/[\\/](?:node_modules|\.venv|site-packages)[\\/]/.test(path)) return undefined
    const found = entryAt(path)
    if (!found?.isFile() || found.size > maxScriptBytes) return undefined
    if (!isPathAllowed(path, workspace, allowedPaths) && !isPathAllowed(path, tmpdir())) return undefined
    const text = readTextOf(path)
    return text.includes('\0') ? undefined : text
  }
}
