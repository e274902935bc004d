import type { Unsubscribe } from '../../../../shared/result'
import { isOver, type AgentTask } from '../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'

const listeners = new Set<() => void>()
/** Notifies all listeners after files were changed in another way than by a task. */
export const notifyFilesChanged = (): void => listeners.forEach((listener) => listener())

/** Calls the listener whenever the conversation's tasks may have changed files. */
export function onFilesChanged(conversationId: string, listener: () => void): Unsubscribe {
  const countChanges = (tasks: AgentTask[]) =>
    tasks
      .filter((task) => task.conversationId === conversationId)
      .reduce((sum, task) => sum + countOf(task), 0)
  let known = countChanges(useTaskStore.getState().tasks)
  const stop = useTaskStore.subscribe(({ tasks }) => {
    const count = countChanges(tasks)
    if (count === known) return
    known = count
    listener()
  })
  listeners.add(listener)
  return () => {
    stop()
    listeners.delete(listener)
  }
}

/** Returns a number that increases with each change and undo, and at the task's end. */
const countOf = (task: AgentTask): number =>
  (task.fileChanges ?? []).reduce((sum, { resolved }) => sum + (resolved ? 2 : 1), Number(isOver(task)))
