import { useState } from 'react'
import type { TaskFileChange } from '../../../../stores/tasks/agentTask'
import { useKeptState } from '../parts/useKeptState'
import { undoChanges, type UndoOutcome } from './undoChanges'

/**
 * Undoes changes of one task, which must be sorted with the oldest first. If a file was changed again later, the first
 * attempt only reports that, and the second one overwrites the later changes.
 */
export function useUndo(taskId: string, changes: readonly TaskFileChange[]) {
  const [isUndoing, setUndoing] = useState(false)
  const [outcome, setOutcome] = useKeptState<UndoOutcome | undefined>(
    `undone:${changes[0]?.backupId}:${changes.at(-1)?.backupId}`,
    undefined,
  )
  const mayReplace = outcome?.left.some(({ changedSince }) => changedSince) ?? false
  const open = changes.filter(({ resolved, backupId }) => !resolved && backupId)
  const undo = async (chosen: readonly TaskFileChange[] = open, isAgreed = mayReplace) => {
    if (isUndoing) return
    setUndoing(true)
    setOutcome(
      await undoChanges(
        chosen.map((change) => ({ taskId, change })),
        isAgreed,
      ),
    )
    setUndoing(false)
  }
  return { undo, isUndoing, outcome, mayReplace }
}
