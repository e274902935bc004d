import { readFileSync } from 'node:fs'
import { globMatcher } from '../../base/text/glob'
import { BUILD_FOLDERS, NEVER_KEPT } from '../folders/skippedFolders'
import { pathOf } from './bytePaths'

/** A folder with one of these says itself that it is packages or a cache. */
const markers = ['pyvenv.cfg', 'CACHEDIR.TAG']

export function isNeverKept(name: string): boolean {
  return NEVER_KEPT.has(name)
}

export function isMarked(names: readonly string[]): boolean {
  return markers.some((marker) => names.includes(marker))
}

/** One line of a `.gitignore`. */
interface IgnoreRule {
  /** The folder of the `.gitignore`, with "/" at its end. */
  below: string
  keeps: boolean
  fits(path: string): boolean
}

export type IgnoreRules = readonly IgnoreRule[]

/** Whether a folder holds what a build makes again: it bears such a name, and the repository ignores it. */
export function isIgnoredBuild(path: string, name: string, rules: IgnoreRules): boolean {
  if (!BUILD_FOLDERS.has(name)) return false
  const last = rules.findLast(({ below, fits }) => path.startsWith(below) && fits(path.slice(below.length)))
  return last !== undefined && !last.keeps
}

export function readIgnoreRules(root: string, below: string): IgnoreRules {
  let text: string
  try {
    text = readFileSync(pathOf(`${root}/${below}.gitignore`), 'latin1')
  } catch {
    return [] // not readable, or gone meanwhile
  }
  const lines = text.split('\n').map((line) => line.trim())
  return lines.filter((line) => line && !line.startsWith('#')).flatMap((line) => readRule(line, below))
}

function readRule(line: string, below: string): IgnoreRule[] {
  const keeps = line.startsWith('!')
  // Letters count in any case here, so that "[Bb]in" is the same as "bin".
  const pattern = line.slice(keeps ? 1 : 0).replace(/\[(\w)\w*\]/g, '$1')
  const isTopOnly = /^\/[^/]+\/?$/.test(pattern)
  try {
    const matches = globMatcher(pattern)
    return [{ below, keeps, fits: (path) => matches(path) && !(isTopOnly && path.includes('/')) }]
  } catch {
    return [] // more braces than the matcher takes
  }
}
