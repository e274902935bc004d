import { isInOutputFolder } from '../../../fileTypes/paths'

/** Names of folders that are too general to be suggested. */
const BROAD_NAMES = new Set(
  'Users home Desktop Documents Downloads tmp var etc usr opt Library'
    .split(' ')
    .map((name) => name.toLowerCase()),
)

/**
 * Returns the folders that contain the files. The program's output folder is left out, because the user hasn't chosen
 * it.
 */
export function foldersOfFiles(paths: readonly string[]): string[] {
  const folders = paths
    .filter((path) => !isInOutputFolder(path))
    .map((path) => path.replaceAll('\\', '/').replace(/\/[^/]*$/, ''))
  return [...new Set(folders)]
}

/** Returns the folder that contains all the given ones, unless it is too general. */
export function commonFolder(folders: readonly string[]): string | undefined {
  const [first = '', ...others] = folders.map((folder) => folder.split('/'))
  if (!first) return undefined
  const length = others.reduce((length, folder) => {
    const differs = first.findIndex((name, at) => name !== folder[at])
    return differs < 0 ? length : Math.min(length, differs)
  }, first.length)
  const common = first.slice(0, length)
  return isTooBroad(common.filter(Boolean)) ? undefined : common.join('/')
}

function isTooBroad(names: string[]): boolean {
  const isUsers = /^(?:users|home|[a-z]:)$/i.test(names[0] ?? '')
  return names.length === 0 || (isUsers && names.length <= 3) || BROAD_NAMES.has(names.at(-1)!.toLowerCase())
}
