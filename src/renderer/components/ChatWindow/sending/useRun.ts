import { useMemo } from 'react'
import { isOver } from '../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'

/** What is being worked on in a conversation: a task of the agent, by its id, or an answer, by that of its message. */
export interface Run {
  kind: 'task' | 'answer'
  id: string
}

export const runIn = (conversationId: string): Run | undefined => {
  const task = runningTask(conversationId)
  return task ? { kind: 'task', id: task } : undefined
}

/** The same one for as long as it runs; nothing when the conversation rests. */
export function useRun(conversationId: string): Run | undefined {
  const task = useTaskStore(() => runningTask(conversationId))
  return useMemo(() => (task ? { kind: 'task', id: task } : undefined), [task])
}

const runningTask = (conversationId: string): string | undefined =>
  useTaskStore.getState().tasks.find((task) => task.conversationId === conversationId && !isOver(task))?.id
