import type { Stats } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { globMatcher } from '../../../base/text/glob'
import { fixedFolder, unknownPart } from '../reading/words/ShellWord'

/** "none" if the file isn't needed, "kept" if it has a backup, "lost" if it can't be restored. */
type Worth = 'none' | 'kept' | 'lost'

interface Search {
  /** An absolute path, which can contain patterns. */
  path: string
  /** Whether folders are deleted, too, and not only files. */
  isRecursive: boolean
  /** Returns whether everything at a path can be created again, so that it needn't be searched. */
  canBeRecreated(path: string): boolean
  /** Returns the worth of a file, or of a folder with its content. */
  worthOf(path: string, stats: Stats): Worth
}

interface Missed {
  path: string
  isFolder: boolean
  /** The first path at or below this one that can't be restored. */
  lost?: string
}

/** The maximum number of entries to search. More than that count as lost. */
const maxEntries = 20_000

/** Finds the files and folders for a path or pattern that the user would miss. */
export async function findMissed({ path, isRecursive, ...worth }: Search): Promise<Missed[]> {
  const start = fixedFolder(path)
  if (start === undefined) return [{ path, isFolder: false, lost: path }]
  const pattern = relative(start, path)
    .split(sep)
    .join('/')
    .replaceAll(unknownPart, '*')
    .replace(/\[[^\]]*\]/g, '?')
  // `**` also matches the content of folders.
  const search = { ...worth, isRecursive: isRecursive || path.includes('**') }
  const budget = { left: maxEntries }
  const found: Missed[] = []
  for (const entry of pattern ? await matchingEntries(start, pattern) : [start]) {
    const missed = await missedAt(entry, search, budget)
    if (missed) found.push(missed)
  }
  return found
}

async function missedAt(
  entry: string,
  { isRecursive, canBeRecreated, worthOf }: Omit<Search, 'path'>,
  budget: { left: number },
): Promise<Missed | undefined> {
  let missed: Missed | undefined
  let isFolder = false
  const open = [entry]
  while (open.length > 0) {
    if (budget.left-- <= 0) return { path: entry, isFolder, lost: entry }
    const next = open.pop()!
    if (canBeRecreated(next)) continue
    const stats = await lstat(next).catch(() => undefined) // deleted in the meantime
    if (!stats) continue
    if (next === entry) isFolder = stats.isDirectory()
    if (isFolder && !isRecursive) return undefined
    const worth = worthOf(next, stats)
    if (worth === 'lost') return { path: entry, isFolder, lost: next }
    if (worth === 'kept') missed = { path: entry, isFolder }
    if (stats.isDirectory()) open.push(...(await namesIn(next)).map((name) => join(next, name)))
  }
  return missed
}

/** Returns the entries that match a pattern, as in a shell or in `find`. */
async function matchingEntries(folder: string, pattern: string): Promise<string[]> {
  const isDeep = pattern.includes('**')
  const levels = pattern.split('/').length
  const fits = globMatcher(pattern)
  const found: string[] = []
  const open: [string, number][] = [[folder, 1]]
  for (let seen = 0; open.length > 0 && seen < maxEntries; seen++) {
    const [place, level] = open.pop()!
    for (const name of await namesIn(place)) {
      const path = join(place, name)
      // `*` doesn't match hidden files in a shell, but it does in `find`.
      const isHidden = !isDeep && name.startsWith('.') && !pattern.split('/')[level - 1]?.startsWith('.')
      if (isHidden || (isDeep && name === 'node_modules')) continue
      if (fits(relative(folder, path).split(sep).join('/'))) found.push(path)
      else if (isDeep || level < levels) open.push([path, level + 1])
    }
  }
  return found
}

async function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []) // a file, a deleted folder, or one without permission
}
