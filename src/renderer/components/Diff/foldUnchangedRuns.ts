import type { DiffLine } from '../../../shared/text/diff/computeLineDiff'

export type DiffViewRow =
  | { kind: 'fold'; count: number; oldFrom: number; oldTo: number; newFrom: number; newTo: number }
  | { kind: 'line'; line: DiffLine }

/**
 * Returns the changed lines, with one row for each unchanged section. `linesAfter` is the number of unchanged lines
 * after the last one given.
 */
export function foldUnchangedRuns(lines: readonly DiffLine[], linesAfter = 0): DiffViewRow[] {
  const rows: DiffViewRow[] = []
  let [oldFrom, newFrom] = [1, 1]
  const foldTo = (count: number) => {
    if (count <= 0) return
    const [oldTo, newTo] = [oldFrom + count - 1, newFrom + count - 1]
    rows.push({ kind: 'fold', count, oldFrom, oldTo, newFrom, newTo })
    ;[oldFrom, newFrom] = [oldTo + 1, newTo + 1]
  }
  for (const line of lines) {
    if (line.type === 'equal') continue
    foldTo(line.type === 'del' ? line.oldNo - oldFrom : line.newNo - newFrom)
    rows.push({ kind: 'line', line })
    if (line.type === 'del') oldFrom++
    else newFrom++
  }
  const last = lines.at(-1)
  foldTo((last?.type === 'equal' ? last.oldNo - oldFrom + 1 : 0) + linesAfter)
  return rows
}
