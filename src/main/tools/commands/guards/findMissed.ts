import type { Stats } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { globMatcher } from '../../../base/text/glob'
import { fixedFolder, unknownPart } from '../reading/words/ShellWord'

/** "lost" can't be brought back. */
export type Worth = 'none' | 'kept' | 'lost'

interface Search {
  /** An absolute path, perhaps with patterns. */
  path: string
  /** Otherwise only files go, and folders stay. */
  isRecursive: boolean
  /** Not looked into: nobody would miss what it holds. */
  isWorthless(path: string): boolean
  /** What a file is worth to somebody, or a folder with all in it. */
  worthOf(path: string, stats: Stats): Worth
}

export interface Missed {
  path: string
  isFolder: boolean
  /** The first thing at or below the path that can't be brought back. */
  lost?: string
}

/** A search through more is given up, and counts as lost. */
const mostEntries = 20_000

/** What a path or pattern stands for, as far as somebody would miss it or something in it. */
export async function findMissed({ path, isRecursive, ...worth }: Search): Promise<Missed[]> {
  const start = fixedFolder(path)?.replace(/(?<=.)\/$/, '')
  if (start === undefined) return [{ path, isFolder: false, lost: path }]
  const pattern = relative(start, path)
    .split(sep)
    .join('/')
    .replaceAll(unknownPart, '*')
    .replace(/\[[^\]]*\]/g, '?')
  // Two stars stand for what lies in the folders, too.
  const search = { ...worth, isRecursive: isRecursive || path.includes('**') }
  const budget = { left: mostEntries }
  const found: Missed[] = []
  for (const entry of pattern ? await fittingEntries(start, pattern) : [start]) {
    const missed = await missedAt(entry, search, budget)
    if (missed) found.push(missed)
  }
  return found
}

async function missedAt(
  entry: string,
  { isRecursive, isWorthless, worthOf }: Omit<Search, 'path'>,
  budget: { left: number },
): Promise<Missed | undefined> {
  let missed: Missed | undefined
  let isFolder = false
  const open = [entry]
  while (open.length > 0) {
    if (budget.left-- <= 0) return { path: entry, isFolder, lost: entry }
    const next = open.pop()!
    if (isWorthless(next)) continue
    const stats = await lstat(next).catch(() => undefined) // gone meanwhile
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

/** What a shell or `find` would put in the place of a pattern. */
async function fittingEntries(folder: string, pattern: string): Promise<string[]> {
  const isDeep = pattern.includes('**')
  const levels = pattern.split('/').length
  const fits = globMatcher(pattern)
  const found: string[] = []
  const open: [string, number][] = [[folder, 1]]
  for (let seen = 0; open.length > 0 && seen < mostEntries; seen++) {
    const [place, level] = open.pop()!
    for (const name of await namesIn(place)) {
      const path = join(place, name)
      // A star passes by hidden files, but `find` doesn't.
      const isHidden = !isDeep && name.startsWith('.') && !pattern.split('/')[level - 1]?.startsWith('.')
      if (isHidden || (isDeep && name === 'node_modules')) continue
      if (fits(relative(folder, path).split(sep).join('/'))) found.push(path)
      else if (isDeep || level < levels) open.push([path, level + 1])
    }
  }
  return found
}

async function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []) // a file, gone, or closed to us
}
