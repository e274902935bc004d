import type { Stats } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { globMatcher } from '../../../base/text/glob'
import { fixedFolder, unknownPart } from '../reading/words/ShellWord'

interface Search {
  /** An absolute path, perhaps with patterns. */
  path: string
  /** Not looked into: nobody would miss what it holds. */
  isWorthless(path: string): boolean
  /** Whether somebody would miss the file, or the folder with all in it. */
  isMissed(path: string, stats: Stats): boolean
}

/** A search through more is given up, and counts as a find. */
const mostEntries = 20_000

/** The first thing at or below a path that somebody would miss. */
export async function findMissed({ path, isWorthless, isMissed }: Search): Promise<string | undefined> {
  const start = fixedFolder(path)?.replace(/(?<=.)\/$/, '')
  if (start === undefined) return path
  const pattern = relative(start, path)
    .split(sep)
    .join('/')
    .replaceAll(unknownPart, '*')
    .replace(/\[[^\]]*\]/g, '?')
  const open = pattern ? [] : [start]
  if (pattern) open.push(...(await fittingEntries(start, pattern)))
  for (let seen = 0; open.length > 0; seen++) {
    if (seen > mostEntries) return path
    const next = open.pop()!
    if (isWorthless(next)) continue
    const stats = await lstat(next).catch(() => undefined) // gone meanwhile
    if (!stats) continue
    if (isMissed(next, stats)) return next
    if (stats.isDirectory()) open.push(...(await namesIn(next)).map((name) => join(next, name)))
  }
  return undefined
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
