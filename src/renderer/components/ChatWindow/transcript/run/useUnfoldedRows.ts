import type { Row } from '../rows'
import { useKeptState } from '../useKeptState'

type Folds = Readonly<Record<string, boolean>>
const NONE: Folds = {}

/** Which rows the reader has folded or unfolded that stand for others after them. */
const useRowFolds = () => useKeptState<Folds>('row folds', NONE)

/** Whether the rows of a task, or the steps that a line sums up, are unfolded. */
export function useRowFold(rowKey: string, isOpenAtFirst: boolean): [boolean, (isOpen: boolean) => void] {
  const [folds, setFolds] = useRowFolds()
  return [folds[rowKey] ?? isOpenAtFirst, (isOpen) => setFolds({ ...folds, [rowKey]: isOpen })]
}

/** All rows that are not folded away. */
export function useUnfoldedRows(rows: Row[]): Row[] {
  const [folds] = useRowFolds()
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
