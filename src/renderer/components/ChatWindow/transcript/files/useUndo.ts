import { useState } from 'react'
import { resolveFileChange, type TaskFileChange } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { useKeptState } from '../parts/useKeptState'

/**
 * Takes back changes of one file, oldest first, which all belong to one task. When others changed the same place since,
 * the first attempt only says so.
 */
export function useUndo(taskId: string, changes: readonly TaskFileChange[]) {
  const { filePath = '', backupId = '' } = changes[0] ?? {}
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
    const answer = await hostApi.agent
      .undoFileChangeTo(filePath, backupId, mayReplace)
      .catch((error: unknown) => ({ success: false as const, error: String(error) }))
    setUndoing(false)
    if (!answer.success) return setRefusal({ ...answer, error: answer.error || '撤销失败' })
    setRefusal(undefined)
    const { kept, commit } = answer.undone
    setUndone({ kept, commit })
    useTaskStore.getState().changeTask(taskId, (task) => resolveFileChange(task, ...changes))
  }
  return {
    undo,
    isUndoing,
    canUndo: backupId !== '',
    /** Why it was not undone. */
    error: mayReplace ? undefined : refusal?.error,
    /** Another attempt replaces what others have changed since, which is kept elsewhere. */
    mayReplace,
    /** Set since it was undone here; `kept` is where the replaced text lies, and `commit` still holds the change. */
    undone,
  }
}
