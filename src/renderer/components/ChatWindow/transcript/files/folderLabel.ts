import { isInFolder } from '../../../../../shared/isInFolder'
import { isInOutputFolder } from '../../../../fileTypes/paths'

/** Returns the file's folder relative to the task's folder. Returns an empty text for the program's output folder. */
export function folderLabel(path: string, folder = ''): string {
  if (isInOutputFolder(path)) return ''
  const parent = path.replace(/[\\/][^\\/]*$/, '')
  return isInFolder(parent, folder) ? parent.slice(folder.replace(/[^\\/]*$/, '').length) : parent
}
