import { delimiter, join, relative, sep } from 'node:path'
import { isNamedInside, isSubPath, realPathOf } from '../../../base/files/paths'
import { getAppRoot, homeFolder, settingsFolder } from '../../../base/program/appFolders'
import { readTextOf } from '../projectFiles'
import type { Confinement } from './landlock'

const usualNames = ['Desktop', 'Documents', 'Downloads', 'Music', 'Pictures', 'Videos']

/** Returns the folders for documents, downloads, pictures and so on. Their names depend on the system's language. */
function personalFolders(): string[] {
  const settings = readTextOf(join(settingsFolder(), 'user-dirs.dirs'))
  const named = settings.matchAll(
    /^XDG_(?:DESKTOP|DOCUMENTS|DOWNLOAD|MUSIC|PICTURES|VIDEOS)_DIR="\$HOME\/([^"]+)"/gm,
  )
  const names = Array.from(named, ([, name = '']) => name)
  return (names.length > 0 ? names : usualNames).map((name) => realPathOf(join(homeFolder(), name)))
}

/**
 * Returns the personal folders that commands can't read, and the parts of them that they can: what the user has
 * allowed, the whole project around a workspace, and installed programs.
 */
export function personalAccess(
  workFolders: readonly string[],
  reads: readonly string[],
): Pick<Confinement, 'closed' | 'readable'> {
  const closed = personalFolders().filter(
    (folder) => ![...workFolders, ...reads].some((path) => isSubPath(path, folder)),
  )
  const programs = [...(process.env.PATH ?? '').split(delimiter), getAppRoot() ?? '']
  const used = [...workFolders, ...programs].filter(Boolean).map(realPathOf)
  const readable = closed.flatMap((folder) => [
    ...reads.filter((path) => isNamedInside(folder, path)),
    ...used
      .filter((path) => isNamedInside(folder, path))
      .map((path) => join(folder, relative(folder, path).split(sep)[0]!)),
  ])
  return { closed, readable }
}
