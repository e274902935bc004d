import { join } from 'node:path'
import { isWrittenByOthers } from '../../base/files/isWrittenByOthers'
import { isSubPath, realPathOf } from '../../base/files/paths'
import { textVersion } from '../files/textVersion'
import type { ChosenEncodings } from '../../../shared/hostApi/workspace'
import { getDefaultWorkspacePath } from '../folders/defaultWorkspace'
import { type Changer, changeFile } from './changeFile'

/** Thrown if the file no longer contains the text that was to be replaced, or is about to change. */
export class ChangedMeanwhile extends Error {
  constructor(
    readonly found: 'nothing' | 'another',
    message = found === 'nothing' ? '磁盘上的文件已被删除或移走' : '磁盘上的文件已被更改',
  ) {
    super(message)
  }
}

/**
 * Saves a text from the editor and returns its version. With `replaces`, the version that the user started from, the
 * save fails if the file was changed or deleted since, or if another program is writing it. Without it, the last save
 * wins.
 */
export async function saveText(
  path: string,
  text: string,
  replaces?: string,
  encodings: ChosenEncodings = {},
): Promise<string> {
  const save = (before: string | undefined) => {
    if (replaces !== undefined) requireVersion(before, replaces)
    return { text, version: textVersion(text) }
  }
  if (replaces !== undefined && (await isWrittenByOthers(realPathOf(path))))
    throw new ChangedMeanwhile('another', '另一个程序正在写这个文件')
  const { version } = await changeFile(path, asUserChange(path), save, { isWhole: true, ...encodings })
  return version
}

function requireVersion(text: string | undefined, version: string): void {
  if (text === undefined) throw new ChangedMeanwhile('nothing')
  if (textVersion(text) !== version) throw new ChangedMeanwhile('another')
}

/** Records the user's changes only in the open workspace, and not those of the program's own files there. */
export function asUserChange(path: string): Changer {
  const workspacePath = getDefaultWorkspacePath()
  const isKept = isSubPath(workspacePath, path) && !isSubPath(join(workspacePath, '.rezazevar'), path)
  return { withoutHistory: !isKept }
}
