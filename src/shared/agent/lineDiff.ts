import { computeLineDiff, type DiffLine } from '../text/diff/computeLineDiff'
import { splitLines } from '../text/splitLines'
import type { BackupDiff } from './work'

interface LineDiff {
  lines: DiffLine[]
  added: number
  removed: number
}

const known = new WeakMap<BackupDiff, LineDiff>()

/** What a change did line by line. */
export function lineDiff(change: BackupDiff): LineDiff {
  const found = known.get(change) ?? compare(change)
  known.set(change, found)
  return found
}

function compare({ original, modified, linesBefore = 0 }: BackupDiff): LineDiff {
  const lines = computeLineDiff(splitLines(original), splitLines(modified), linesBefore)
  const count = (type: DiffLine['type']) => lines.filter((line) => line.type === type).length
  return { lines, added: count('add'), removed: count('del') }
}
