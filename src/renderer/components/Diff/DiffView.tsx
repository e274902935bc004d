/*
 * Displays a file change as text: either as totals of added and removed lines, or as a list of
 * changed lines with folded sections between them. Both start from the same line diff, but the
 * totals skip computing it where a change already carries its counts. The list gets its rows from
 * `foldUnchangedRuns` and renders them in portions.
 */
import { useMemo } from 'react'
import { lineDiff } from '../../../shared/agent/lineDiff'
import type { BackupDiff } from '../../../shared/agent/work'
import { LongList } from '../controls/LongList'
import { foldUnchangedRuns, type DiffViewRow } from './foldUnchangedRuns'
import './diff.css'

const ROWS_AT_ONCE = 500

/** Shows how many lines one or more changes have added and removed. */
export function LineCounts({ diffs, isUndone }: { diffs: readonly BackupDiff[]; isUndone?: boolean }) {
  // A defined `added` means the counts are known, even if it is 0. Only the other diffs are
  // computed here.
  const counts = diffs.map((diff) => (diff.added === undefined ? lineDiff(diff) : diff))
  const sum = (of: 'added' | 'removed') => counts.reduce((total, each) => total + (each[of] ?? 0), 0)
  const [added, removed] = [sum('added'), sum('removed')]
  if (added + removed === 0) return null // binary files have no lines
  return <Counts added={added} removed={removed} isUndone={isUndone} />
}

interface CountsProps {
  added: number
  /**
   * If undefined, no removed number is shown at all; 0 is shown as "-0" and marked with
   * `data-none`.
   */
  removed?: number
  isUndone?: boolean
}

export const Counts = ({ added, removed, isUndone }: CountsProps) => (
  <small className="line-counts" data-undone={isUndone || undefined}>
    <ins>+{added}</ins>
    {removed !== undefined && <del data-none={removed === 0 || undefined}>-{removed}</del>}
  </small>
)

/** Shows the changed lines, and one row for each unchanged section. */
export function DiffView({ diff }: { diff: BackupDiff }) {
  // Computing the diff can be slow, so it is repeated only for another `diff` object. `linesAfter`
  // lets the last fold include unchanged lines that the diff itself leaves out.
  const rows = useMemo(() => foldUnchangedRuns(lineDiff(diff).lines, diff.linesAfter), [diff])
  if (rows.length === 0)
    return <p className="diff-none">{diff.added ? '内容太长，这里不显示' : '没有可以显示的文字'}</p>
  return (
    <div className="diff-view" tabIndex={0}>
      <LongList items={rows} atOnce={ROWS_AT_ONCE} unit="行">
        {(row, at) => <DiffRow key={at} row={row} />}
      </LongList>
    </div>
  )
}

function DiffRow({ row }: { row: DiffViewRow }) {
  if (row.kind === 'line') {
    const { type, prefix, content, oldNo, newNo } = row.line
    return (
      <div data-type={type}>
        <span>{type === 'del' ? oldNo : newNo}</span>
        <span>{prefix}</span>
        <span>{content.replace(/\r?\n$/, '')}</span>
      </div>
    )
  }
  const { count, oldFrom, oldTo } = row
  // Uses the old file's numbers: three lines from 4 give "4-6", a single one gives just "4".
  const range = count === 1 ? oldFrom : `${oldFrom}-${oldTo}`
  return (
    <div data-type="fold">
      <span>{range}</span>
      <span />
      <span>
        ⋯ 未修改 {count} 行（原 {range}）
      </span>
    </div>
  )
}
