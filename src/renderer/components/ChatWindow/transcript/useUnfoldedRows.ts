import { create } from 'zustand'
import type { Row } from './rows'

/** The rows that the reader has expanded or collapsed, by key. */
const useRowFolds = create<Record<string, boolean>>()(() => ({}))

/** Returns whether a task, a role or a summary of steps is expanded, and a function to change that. */
export function useRowFold(rowKey: string, isOpenAtFirst: boolean): [boolean, (isOpen: boolean) => void] {
  const isOpen = useRowFolds((folds) => folds[rowKey] ?? isOpenAtFirst)
  return [isOpen, (isOpen) => useRowFolds.setState({ [rowKey]: isOpen })]
}

/** Returns all rows that aren't inside a collapsed row. */
export function useUnfoldedRows(rows: Row[]): Row[] {
  return unfolded(rows, useRowFolds())
}

function unfolded(rows: Row[], folds: Record<string, boolean>): Row[] {
  let isRoleOpen = true
  return rows.flatMap((row) => {
    if (!('taskId' in row)) return row
    if (folds[`${row.taskId}:run`] === false) return alwaysShown.has(row.kind) ? row : []
    if (row.kind === 'role') isRoleOpen = folds[row.key] ?? true
    else if (!isStep(row)) isRoleOpen = true
    else if (!isRoleOpen) return []
    const isOpen = row.kind === 'steps' && (folds[row.key] ?? row.isOpenAtFirst)
    return isOpen ? [row, ...row.steps.map((step) => ({ ...step, isWithin: true }))] : row
  })
}

/** Returns whether the row can belong to a team role. */
const isStep = (row: Row) => 'at' in row || row.kind === 'steps'

/** Rows that remain visible when their task is collapsed: the header, and everything that waits for an answer. */
const alwaysShown = new Set<Row['kind']>(['run', 'prompt', 'approval'])
