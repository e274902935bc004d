import { dirname, parse } from 'node:path'
import { isFolder } from '../../base/files/fileEntry'
import { foldersUpFrom, isSubPath } from '../../base/files/paths'
import { skillLibrary } from '../../base/program/appFolders'
import { canBeWorkspace } from '../folders/pathRules'
import { projectRootOf } from './projectRootOf'

/**
 * Returns the folder that a task needs for a path outside: the project around it, or the new folder to be created.
 * Undefined for system folders and others that can't be a workspace, but the user's library of skills can be opened. A
 * new path that ends with "/" is a folder.
 */
export function folderToOpen(path: string): string | undefined {
  if (isSubPath(skillLibrary(), path)) return skillLibrary()
  const isNewFolder = path.endsWith('/') && !isFolder(path)
  let folder = isFolder(path) || isNewFolder ? path.replace(/(?<=.)\/$/, '') : dirname(path)
  if (isFolder(folder)) folder = projectRootOf(folder)
  else folder = foldersUpFrom(folder).findLast((path) => !isFolder(path))! // on Windows, even the disk may be missing
  const isInvented = !isFolder(folder) && dirname(folder) === parse(folder).root
  return canBeWorkspace(folder) && !isInvented ? folder : undefined
}
