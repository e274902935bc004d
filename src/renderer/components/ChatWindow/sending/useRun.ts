import { useMemo } from 'react'
import { runningAnswer, useAnswerStore } from '../../../stores/answers/useAnswerStore'
import { isOver } from '../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'

/** What is being worked on in a conversation: a task of the agent, by its id, or an answer, by that of its message. */
export interface Run {
  kind: 'task' | 'answer'
  id: string
}

export const runIn = (conversationId: string): Run | undefined =>
  asRun(runningTask(conversationId), runningAnswer(conversationId))

/** The same one for as long as it runs; nothing when the conversation rests. */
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
