// Paths as the main process names them: with the separator of the user's system, and compared to the letter.

const separatorOf = (path: string) => (path.includes('/') ? '/' : '\\')

export const pathIn = (folder: string, name: string): string => {
  const separator = separatorOf(folder)
  return folder.endsWith(separator) ? folder + name : folder + separator + name
}

/** The folder that an entry lies in. */
export function parentOf(path: string): string {
  const at = path.lastIndexOf(separatorOf(path))
  const parent = path.slice(0, at)
  // A disk's own folder keeps its separator.
  return /^([a-z]:)?$/i.test(parent) ? path.slice(0, at + 1) : parent
}

/** Whether it is the folder itself or lies below it. */
export const isWithin = (folder: string, path: string): boolean =>
  path === folder || path.startsWith(pathIn(folder, ''))

/** The way from a folder to what lies below it; empty for the folder itself, null for all else. */
export function pathFrom(folder: string, path: string): string | null {
  if (path === folder) return ''
  return isWithin(folder, path) ? path.slice(pathIn(folder, '').length) : null
}

/** Where a path leads once a folder, or the entry itself, has another path. */
export const movedPath = (path: string, from: string, to: string): string =>
  isWithin(from, path) ? to + path.slice(from.length) : path

/** Whether one of the folders is above the path, at whatever height. */
export function liesInOneOf(folders: Set<string>, path: string): boolean {
  const parent = parentOf(path)
  return parent !== path && (folders.has(parent) || liesInOneOf(folders, parent))
}

/** Finished documents lie there until somebody wants them elsewhere. All other files were put where they are wanted. */
export const isInOutputFolder = (path: string): boolean => /[\\/]\.?quorvel-output[\\/]/.test(path)

/** The same text lies beside a Word file as Markdown. */
export const markdownOf = (path: string): string => path.replace(/\.docx$/i, '.md')
