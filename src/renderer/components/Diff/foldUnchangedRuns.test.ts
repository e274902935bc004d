/*
 * Checks the folding together with the trimming and line diff that feed it, because the line
 * numbers must still fit the whole file after trimming. Each row is turned into a short string, so
 * that the expected result can be read at a glance.
 */
import { expect, it } from 'vitest'
import { lineDiff } from '../../../shared/agent/lineDiff'
import { trimDiff } from '../../../shared/agent/trimDiff'
import { foldUnchangedRuns } from './foldUnchangedRuns'

/**
 * A fold becomes "from-to" in old line numbers. A changed line becomes prefix, text and its old
 * number, or its new one if it has no old one.
 */
const rowsOf = (original: string, modified: string) => {
  const change = trimDiff({ original, modified })
  return foldUnchangedRuns(lineDiff(change).lines, change.linesAfter).map((row) =>
    row.kind === 'fold'
      ? `${row.oldFrom}-${row.oldTo}`
      : `${row.line.prefix}${row.line.content.trimEnd()} ${row.line.oldNo || row.line.newNo}`,
  )
}

const long = Array.from({ length: 1000 }, (_, at) => `${at + 1}\n`)

it.each([
  ['a\nb\nc\n', 'a\nx\nc\n', ['1-1', '-b 2', '+x 2', '3-3']],
  ['1\n2\n3\n', 'x\ny\n', ['-1 1', '-2 2', '-3 3', '+x 1', '+y 2']],
  [long.join(''), long.with(499, 'x\n').join(''), ['1-499', '-500 500', '+x 500', '501-1000']],
  ['', 'neu\n', ['+neu 1']],
  ['a\nb\n', 'a\nb\n', ['1-2']],
  ['a\nb', 'a\nb\nc', ['1-1', '-b 2', '+b 2', '+c 3']],
])(
  'replaces unchanged lines by one row, and keeps the line numbers of the whole file',
  (before, after, rows) => {
    expect(rowsOf(before, after)).toEqual(rows)
  },
)
