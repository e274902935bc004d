import { isKeptByPrograms, isShown } from '../folders/skippedFolders'

/** Which files a user's search includes: those that the file tree shows, and those that the user names. */
export interface SearchScope {
  /** Whether the file tree shows hidden files. */
  withHidden?: boolean
  /** Names of files, and of folders with all their content. */
  named?: readonly string[]
}

/** Returns a function that says which entries of a folder are included. `folder` is relative, with "/" as separator. */
export function includedIn(
  folder: string,
  { withHidden = false, named = [] }: SearchScope,
): (name: string) => boolean {
  const showsAll = withHidden || (named.length > 0 && folder.split('/').some((part) => named.includes(part)))
  return (name) => named.includes(name) || (showsAll ? !isKeptByPrograms(name) : isShown(name))
}

export function isInScope(path: string, scope: SearchScope): boolean {
  const parts = path.split('/')
  return parts.every((name, at) => includedIn(parts.slice(0, at).join('/'), scope)(name))
}

/** Returns the parts of patterns that have no wildcards. */
export const namesIn = (patterns: readonly string[]): string[] =>
  patterns
    .flatMap((pattern) => pattern.split(/[\\/]/))
    .map((part) => part.trim())
    .filter((part) => part !== '' && part !== '.' && !/[*?{}]/.test(part))

/** Adds a pattern for everything below a folder to each name without wildcards, because it may name a folder. */
export const withFolders = (patterns: readonly string[]): string[] =>
  patterns.flatMap((pattern) => {
    const name = pattern
      .trim()
      .replaceAll('\\', '/')
      .replace(/^\.?\/+|\/+$/g, '')
    return !name || /[*?{}]/.test(name) ? [pattern] : [pattern, `**/${name}/**`]
  })
