import { useMemo } from 'react'
import { runningAnswer, useAnswerStore } from '../../../stores/answers/useAnswerStore'
import { isOver } from '../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'

/** The running work of a conversation: an agent task with its id, or a streamed answer with the id of its message. */
export interface Run {
  kind: 'task' | 'answer'
  id: string
}

export const runIn = (conversationId: string): Run | undefined =>
  asRun(runningTask(conversationId), runningAnswer(conversationId))

/**
 * Returns the running work, or undefined when the conversation is idle. The object stays the same while the work runs.
 */
export function useRun(conversationId: string): Run | undefined {
  const task = useTaskStore(() => runningTask(conversationId))
  const answer = useAnswerStore(() => runningAnswer(conversationId))
  return useMemo(() => asRun(task, answer), [task, answer])
}

function asRun(task?: string, answer?: string): Run | undefined {
  if (task) return { kind: 'task', id: task }
  return answer ? { kind: 'answer', id: answer } : undefined
}

const runningTask = (conversationId: string): string | undefined =>
  useTaskStore.getState().tasks.find((task) => task.conversationId === conversationId && !isOver(task))?.id
