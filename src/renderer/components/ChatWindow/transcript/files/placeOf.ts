import { isInFolder } from '../../../../../shared/isInFolder'

/** The file's folder, from the one on in which the task has worked. The folder for finished files says nothing. */
export function placeOf(path: string, folder = ''): string {
  const parent = path.replace(/[\\/][^\\/]*$/, '')
  if (/[\\/]\.quorvel-output(?:[\\/]|$)/.test(parent)) return ''
  return isInFolder(parent, folder) ? parent.slice(folder.replace(/[^\\/]*$/, '').length) : parent
}
