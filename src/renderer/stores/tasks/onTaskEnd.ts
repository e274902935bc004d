import type { Unsubscribe } from '../../../shared/result'
import { isOver, type AgentTask, type EndState } from './agentTask'
import { useTaskStore } from './useTaskStore'

/** Calls the listener when a task ends. Tasks that had already ended when they were loaded are ignored. */
export const onTaskEnd = (listener: (task: AgentTask & { status: EndState }) => void): Unsubscribe =>
  useTaskStore.subscribe(({ tasks }, before) => {
    if (tasks === before.tasks) return
    const running = before.tasks.filter((task) => !isOver(task))
    for (const task of tasks) if (isOver(task) && running.some(({ id }) => id === task.id)) listener(task)
  })
