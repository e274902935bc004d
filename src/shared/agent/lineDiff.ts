import { diffLines } from 'diff'
import type { BackupDiff } from './work'

const LONGEST_MS = 60

interface LineDiff {
  added: number
  removed: number
  lines: { sign: '+' | '−' | ' '; text: string }[]
}

const known = new WeakMap<BackupDiff, LineDiff>()

/** What a change did line by line. Where finding out takes too long, all of it counts as changed. */
export function lineDiff(change: BackupDiff): LineDiff {
  const found = known.get(change) ?? compare(change)
  known.set(change, found)
  return found
}

function compare({ original, modified }: BackupDiff): LineDiff {
  const parts = diffLines(original, modified, { timeout: LONGEST_MS }) ?? [
    { value: original, removed: true, added: false },
    { value: modified, removed: false, added: true },
  ]
  const lines = parts.flatMap(({ value, added, removed }) =>
    value
      .replace(/\n$/, '')
      .split('\n')
      .map((text) => ({ sign: added ? ('+' as const) : removed ? ('−' as const) : (' ' as const), text })),
  )
  const count = (sign: string) => lines.filter((line) => line.sign === sign).length
  return { added: count('+'), removed: count('−'), lines }
}
