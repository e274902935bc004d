import { computeLineDiff, type DiffLine } from '../text/computeLineDiff'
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
  const lines = computeLineDiff(linesOf(original), linesOf(modified), linesBefore)
  const count = (type: DiffLine['type']) => lines.filter((line) => line.type === type).length
  return { lines, added: count('add'), removed: count('del') }
}

/** With their ends: a line that only gained one has changed. */
const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? []
