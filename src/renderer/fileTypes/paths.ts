// Path functions for the paths that the main process returns:
// with the system's own separator, and compared exactly.

const separatorOf = (path: string) => (path.includes('/') ? '/' : '\\')

export const pathIn = (folder: string, name: string): string => {
  const separator = separatorOf(folder)
  return folder.endsWith(separator) ? folder + name : folder + separator + name
}

/** Returns the folder that contains an entry. */
export function parentOf(path: string): string {
  const at = path.lastIndexOf(separatorOf(path))
  const parent = path.slice(0, at)
  // The root of a drive keeps its separator.
  return /^([a-z]:)?$/i.test(parent) ? path.slice(0, at + 1) : parent
}

/** Returns whether `path` is the folder or inside it. */
export const isWithin = (folder: string, path: string): boolean =>
  path === folder || path.startsWith(pathIn(folder, ''))

/** Returns a path relative to a folder: "" for the folder itself, null if the path isn't inside it. */
export function pathFrom(folder: string, path: string): string | null {
  if (path === folder) return ''
  return isWithin(folder, path) ? path.slice(pathIn(folder, '').length) : null
}

/**
 * Returns the new path of an entry after `from`, which is the entry or a folder above it, has moved to `to`.
 */
export const movedPath = (path: string, from: string, to: string): string =>
  isWithin(from, path) ? to + path.slice(from.length) : path

/** Returns whether the path is inside one of the folders, at any depth. */
export function isInsideAny(folders: Set<string>, path: string): boolean {
  const parent = parentOf(path)
  return parent !== path && (folders.has(parent) || isInsideAny(folders, parent))
}

/**
 * Returns whether a file is in the folder for generated documents, from which users save copies elsewhere.
 */
export const isInOutputFolder = (path: string): boolean => /[\\/]\.?quorvel-output[\\/]/.test(path)

/** Returns the path of the Markdown version that is stored beside a Word file. */
export const markdownOf = (path: string): string => path.replace(/\.docx$/i, '.md')
