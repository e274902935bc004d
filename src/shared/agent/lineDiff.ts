/*
 * Compares the two texts of a change line by line, counts the added and removed lines, and
 * remembers the result for as long as the change object lives.
 */
import { computeLineDiff, type DiffLine } from '../text/diff/computeLineDiff'
import { splitLines } from '../text/splitLines'
import type { BackupDiff } from './work'

interface LineDiff {
  lines: DiffLine[]
  added: number
  removed: number
}

/**
 * Keyed by object identity: an equal but newly made change is compared again, and one altered in
 * place keeps its old result.
 */
const cache = new WeakMap<BackupDiff, LineDiff>()

/** Returns the changed lines of a file. Results are cached. */
export function lineDiff(change: BackupDiff): LineDiff {
  const diff = cache.get(change) ?? compare(change)
  cache.set(change, diff)
  return diff
}

function compare({ original, modified, linesBefore = 0 }: BackupDiff): LineDiff {
  const lines = computeLineDiff(splitLines(original), splitLines(modified), linesBefore)
  const count = (type: DiffLine['type']) => lines.filter((line) => line.type === type).length
  return { lines, added: count('add'), removed: count('del') }
}
