import { access } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isSubPath, realPathOf } from '../../base/files/paths'
import { getDefaultWorkspacePath } from '../folders/defaultWorkspace'
import { type Changer, changeFile } from './changeFile'

/** Saves a text as the user has it on the screen. The last of several savings counts. */
export async function saveText(path: string, text: string): Promise<void> {
  const save = async () => {
    await access(dirname(realPathOf(path))) // a folder that has gone stays gone
    return { text }
  }
  await changeFile(path, userChanging(path), save, { isWhole: true })
}

/** The user's changes are kept in the open workspace: not those of other files, nor of the program's notes there. */
export function userChanging(path: string): Changer {
  const workspacePath = getDefaultWorkspacePath()
  const isKept = isSubPath(workspacePath, path) && !isSubPath(join(workspacePath, '.rezazevar'), path)
  return { workspacePath, withoutHistory: !isKept }
}
