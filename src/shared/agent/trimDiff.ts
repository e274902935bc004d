import { changedPart } from '../text/diff/compareLines'
import type { BackupDiff } from './work'

const LINES_AROUND = 3

/** Reduces a diff to the changed part of the file with a few lines around it. Only this part is shown and stored. */
export function trimDiff({ original, modified }: BackupDiff): BackupDiff {
  const before = original.split('\n')
  const after = modified.split('\n')
  const { start, end } = changedPart(before, after)
  const from = Math.max(0, start - LINES_AROUND)
  const rest = Math.max(0, before.length - end - LINES_AROUND)
  const part = (lines: string[]) => lines.slice(from, lines.length - rest).join('\n')
  return {
    original: part(before),
    modified: part(after),
    linesBefore: from,
    linesAfter: Math.max(0, original.endsWith('\n') ? rest - 1 : rest),
  }
}
