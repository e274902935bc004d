import { isKeptByPrograms, isShown } from '../folders/skippedFolders'

/** What the user looks into: all that the tree shows, and what they name. */
export interface UserReach {
  /** The tree shows hidden files, too. */
  withHidden?: boolean
  /** Files and folders. All that lies in such a folder is meant. */
  named?: readonly string[]
}

/** Tells which entries of a folder are looked at; the folder is named from the top, with "/" between its parts. */
export function reachedIn(
  folder: string,
  { withHidden = false, named = [] }: UserReach,
): (name: string) => boolean {
  const showsAll = withHidden || (named.length > 0 && folder.split('/').some((part) => named.includes(part)))
  return (name) => named.includes(name) || (showsAll ? !isKeptByPrograms(name) : isShown(name))
}

export function isReached(path: string, reach: UserReach): boolean {
  const parts = path.split('/')
  return parts.every((name, at) => reachedIn(parts.slice(0, at).join('/'), reach)(name))
}

/** The parts of patterns that are plain names. */
export const namesIn = (patterns: readonly string[]): string[] =>
  patterns
    .flatMap((pattern) => pattern.split(/[\\/]/))
    .map((part) => part.trim())
    .filter((part) => part !== '' && part !== '.' && !/[*?{}]/.test(part))

/** A plain name may also be that of a folder, with all that it holds. */
export const withFolders = (patterns: readonly string[]): string[] =>
  patterns.flatMap((pattern) => {
    const name = pattern
      .trim()
      .replaceAll('\\', '/')
      .replace(/^\.?\/+|\/+$/g, '')
    return !name || /[*?{}]/.test(name) ? [pattern] : [pattern, `**/${name}/**`]
  })
