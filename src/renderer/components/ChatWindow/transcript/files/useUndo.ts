import { useState } from 'react'
import type { TaskFileChange } from '../../../../stores/tasks/agentTask'
import { useKeptState } from '../parts/useKeptState'
import { undoChanges, type UndoOutcome } from './undoChanges'

/**
 * Takes back changes of one task, oldest first. When others changed the same place since, the first attempt only says
 * so, and the next one replaces that.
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
