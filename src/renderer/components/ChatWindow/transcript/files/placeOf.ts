import { isInFolder } from '../../../../../shared/isInFolder'
import { isInOutputFolder } from '../../../../fileTypes/paths'

/** The file's folder, from the one on in which the task has worked. The folder for finished files says nothing. */
export function placeOf(path: string, folder = ''): string {
  if (isInOutputFolder(path)) return ''
  const parent = path.replace(/[\\/][^\\/]*$/, '')
  return isInFolder(parent, folder) ? parent.slice(folder.replace(/[^\\/]*$/, '').length) : parent
}
