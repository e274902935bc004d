import { useState } from 'react'
import type { TaskFileChange } from '../../../../stores/tasks/agentTask'
import { useKeptState } from '../parts/useKeptState'
import { undoChanges } from './undoChanges'

/**
 * Takes back changes of one file, oldest first, which all belong to one task. When others changed the same place since,
 * the first attempt only says so.
 */
export function useUndo(taskId: string, changes: readonly TaskFileChange[]) {
  const { backupId = '' } = changes[0] ?? {}
  const [isUndoing, setUndoing] = useState(false)
  const [refusal, setRefusal] = useState<{ error: string; changedSince?: true }>()
  const [undone, setUndone] = useKeptState<{ kept?: string; commit?: string } | undefined>(
    `undone:${backupId}`,
    undefined,
  )
  const mayReplace = refusal?.changedSince ?? false
  const undo = async () => {
    if (isUndoing) return
    setUndoing(true)
    const answer = await undoChanges(
      changes.map((change) => ({ taskId, change })),
      mayReplace,
    )
    setUndoing(false)
    if (!answer.success) return setRefusal({ error: answer.error || '撤销失败' })
    const [left] = answer.left
    setRefusal(left)
    if (left) return
    const { kept, commit } = answer
    setUndone({ kept, commit })
  }
  return {
    undo,
    isUndoing,
    canUndo: changes.every(({ backupId }) => backupId !== ''),
    /** Why it was not undone. */
    error: mayReplace ? undefined : refusal?.error,
    /** Another attempt replaces what others have changed since, which is kept elsewhere. */
    mayReplace,
    /** Set since it was undone here; `kept` is where the replaced text lies, and `commit` still holds the change. */
    undone,
  }
}
