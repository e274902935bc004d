import { lstatSync, readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { pathOf } from './bytePaths'

/**
 * Whether git keeps a project's commits here. Such a folder is recorded apart from the project's files, because only
 * losses in it count as changes.
 */
export function isRepository(folder: string): boolean {
  return basename(folder) === '.git'
}

/** The files in which git lists the stashed changes. Each line of the second one is an entry. */
export const stashLists = ['refs/stash', 'logs/refs/stash']
/** The file in which git lists branches and tags that have no file of their own. */
export const packedList = 'packed-refs'
/** Folders with a file for each branch and tag that git hasn't packed. */
export const namedCommits = ['refs/heads', 'refs/tags']

/** Returns the branches and tags in that list, as paths such as "refs/tags/v1". */
export function packedNames(repository: string): ReadonlySet<string> {
  try {
    const text = readFileSync(pathOf(`${repository}/${packedList}`), 'latin1')
    return new Set(Array.from(text.matchAll(/^\w+ (.+)$/gm), ([, name = '']) => name))
  } catch {
    return new Set() // there are none
  }
}

/** Whether git can still use a repository. If it can, it can revert its own work. */
export function isUsable(repository: string): boolean {
  try {
    if (lstatSync(repository, { throwIfNoEntry: false })?.isFile()) return true // a worktree has only a file
    return ['HEAD', 'objects', 'refs'].every((name) =>
      lstatSync(join(repository, name), { throwIfNoEntry: false }),
    )
  } catch {
    return true // not readable, but it still exists
  }
}

const freshMs = 2000

/**
 * Returns the parts of a repository that may have changed since the last call with the same `known`. Git never rewrites
 * an object, so a folder of objects has changed only if its own times have.
 */
export function changedParts(repository: string, known: Map<string, number>): string[] {
  const objectFolders = namesIn(join(repository, 'objects')).map((name) => `objects/${name}`)
  const gone = [...known.keys()].filter((folder) => !objectFolders.includes(folder))
  const changed = objectFolders.filter((folder) => {
    const changedAt = lstatSync(join(repository, folder), { throwIfNoEntry: false })?.ctimeMs ?? 0
    if (known.get(folder) === changedAt) return false
    if (Date.now() - changedAt > freshMs) known.set(folder, changedAt)
    return true
  })
  for (const folder of gone) known.delete(folder)
  return [...namesIn(repository).filter((name) => name !== 'objects'), ...gone, ...changed]
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder, 'latin1')
  } catch {
    return [] // not readable, deleted, or the file of a worktree
  }
}
