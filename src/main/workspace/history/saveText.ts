import { join } from 'node:path'
import { isSubPath } from '../../base/files/paths'
import { textVersion } from '../files/textVersion'
import { getDefaultWorkspacePath } from '../folders/defaultWorkspace'
import { type Changer, changeFile } from './changeFile'

/** The file no longer holds the text that was to be replaced. */
export class ChangedMeanwhile extends Error {
  constructor(readonly found: 'nothing' | 'another') {
    super(found === 'nothing' ? '磁盘上的文件已被删除或移走' : '磁盘上的文件已被更改')
  }
}

/**
 * Saves a text as the user has it on the screen, and answers its version. The last of several savings counts. With
 * `replaces`, the version that the user began with, no other is written over, and a file that has gone stays gone.
 */
export async function saveText(path: string, text: string, replaces?: string): Promise<string> {
  const save = (before: string | undefined) => {
    if (replaces !== undefined) requireVersion(before, replaces)
    return { text, version: textVersion(text) }
  }
  const { version } = await changeFile(path, userChanging(path), save, { isWhole: true })
  return version
}

function requireVersion(text: string | undefined, version: string): void {
  if (text === undefined) throw new ChangedMeanwhile('nothing')
  if (textVersion(text) !== version) throw new ChangedMeanwhile('another')
}

/** The user's changes are kept for the open workspace: not those of other files, nor of the program's notes there. */
export function userChanging(path: string): Changer {
  const workspacePath = getDefaultWorkspacePath()
  const isKept = isSubPath(workspacePath, path) && !isSubPath(join(workspacePath, '.rezazevar'), path)
  return { withoutHistory: !isKept }
}
