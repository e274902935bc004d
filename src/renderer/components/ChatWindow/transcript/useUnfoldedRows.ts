import { create } from 'zustand'
import type { Row } from './rows'

/** Of the rows that stand for others after them, which the reader has folded or unfolded. */
const useRowFolds = create<Record<string, boolean>>()(() => ({}))

/** Whether the rows of a task or of a role, or the steps that a line sums up, are unfolded. */
export function useRowFold(rowKey: string, isOpenAtFirst: boolean): [boolean, (isOpen: boolean) => void] {
  const isOpen = useRowFolds((folds) => folds[rowKey] ?? isOpenAtFirst)
  return [isOpen, (isOpen) => useRowFolds.setState({ [rowKey]: isOpen })]
}

/** All rows that are not folded away. */
export function useUnfoldedRows(rows: Row[]): Row[] {
  return unfolded(rows, useRowFolds())
}

function unfolded(rows: Row[], folds: Record<string, boolean>): Row[] {
  let isRoleOpen = true
  return rows.flatMap((row) => {
    if (!('taskId' in row)) return row
    if (folds[`${row.taskId}:run`] === false) return staysOpen.has(row.kind) ? row : []
    if (row.kind === 'role') isRoleOpen = folds[row.key] ?? true
    else if (!isStep(row)) isRoleOpen = true
    else if (!isRoleOpen) return []
    const isOpen = row.kind === 'steps' && (folds[row.key] ?? row.isOpenAtFirst)
    return isOpen ? [row, ...row.steps.map((step) => ({ ...step, isWithin: true }))] : row
  })
}

/** Whether it may be part of what a role of a team has done. */
const isStep = (row: Row) => 'at' in row || row.kind === 'steps'

/** The header itself, and what waits for an answer. */
const staysOpen = new Set<Row['kind']>(['run', 'prompt', 'approval'])
