import { create } from 'zustand'
import type { Row } from './rows'

/** Of the rows that stand for others after them, which the reader has folded or unfolded. */
const useRowFolds = create<Record<string, boolean>>()(() => ({}))

/** Whether the rows of a task, or the steps that a line sums up, are unfolded. */
export function useRowFold(rowKey: string, isOpenAtFirst: boolean): [boolean, (isOpen: boolean) => void] {
  const isOpen = useRowFolds((folds) => folds[rowKey] ?? isOpenAtFirst)
  return [isOpen, (isOpen) => useRowFolds.setState({ [rowKey]: isOpen })]
}

/** All rows that are not folded away. */
export function useUnfoldedRows(rows: Row[]): Row[] {
  const folds = useRowFolds()
  const isFolded = (taskId: string) => folds[`${taskId}:run`] === false
  return rows.flatMap((row) => {
    if (!('taskId' in row)) return row
    if (isFolded(row.taskId)) return staysOpen.has(row.kind) ? row : []
    const isOpen = row.kind === 'steps' && (folds[row.key] ?? row.isOpenAtFirst)
    return isOpen ? [row, ...row.steps.map((step) => ({ ...step, isWithin: true }))] : row
  })
}

/** The header itself, and what waits for an answer. */
const staysOpen = new Set<Row['kind']>(['run', 'prompt', 'approval'])
