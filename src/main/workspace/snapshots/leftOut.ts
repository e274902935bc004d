import { existsSync, readFileSync } from 'node:fs'
import { globMatcher } from '../../base/text/glob'
import { BUILD_FOLDERS, PACKAGES_AND_CACHES } from '../folders/skippedFolders'
import { foldersAbove, pathOf } from './bytePaths'

/** A folder that contains one of these files contains packages or a cache. */
const markers = ['pyvenv.cfg', 'CACHEDIR.TAG']

export function isPackageOrCache(name: string): boolean {
  return PACKAGES_AND_CACHES.has(name)
}

export function hasMarkerFile(names: readonly string[]): boolean {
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

/** Whether a folder contains build results: it has a typical name, and the repository ignores it. */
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
    return [] // not readable, or deleted meanwhile
  }
  const lines = text.split('\n').map((line) => line.trim())
  return lines.filter((line) => line && !line.startsWith('#')).flatMap((line) => readRule(line, below))
}

/** Returns the rules of the parent folders of a path, from the outermost to the nearest. */
export function rulesAbove(root: string, path: string): IgnoreRules {
  return foldersAbove(path)
    .toReversed()
    .flatMap((folder) => readIgnoreRules(root, folder && `${folder}/`))
}

/**
 * Whether a folder that snapshots leave out can also contain files of the user. Packages and caches that are marked as
 * such can't.
 */
export function mayHoldOwnFiles(root: string, folder: string): boolean {
  const name = folder.slice(folder.lastIndexOf('/') + 1)
  if (name !== '.cache' && !BUILD_FOLDERS.has(name)) return false
  return !markers.some((marker) => existsSync(pathOf(`${root}/${folder}/${marker}`)))
}

/** Whether a path lies in such a folder. */
export function isInLeftOut(root: string, path: string): boolean {
  const outermost = foldersAbove(path).findLast((folder) => {
    const name = folder.slice(folder.lastIndexOf('/') + 1)
    return isPackageOrCache(name) || isIgnoredBuild(folder, name, rulesAbove(root, folder))
  })
  return outermost !== undefined && mayHoldOwnFiles(root, outermost)
}

function readRule(line: string, below: string): IgnoreRule[] {
  const keeps = line.startsWith('!')
  // Reduces "[Bb]in" to "Bin", because the matcher ignores case but has no character classes.
  const pattern = line.slice(keeps ? 1 : 0).replace(/\[(\w)\w*\]/g, '$1')
  const isTopOnly = /^\/[^/]+\/?$/.test(pattern)
  try {
    const matches = globMatcher(pattern)
    return [{ below, keeps, fits: (path) => matches(path) && !(isTopOnly && path.includes('/')) }]
  } catch {
    return [] // more braces than the matcher supports
  }
}
