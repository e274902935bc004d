/*
 * Reduces the task store to a map from conversation id to work state, leaving out tasks that are
 * over.
 */
import { useShallow } from 'zustand/shallow'
import { isOver, type AgentTask } from '../../stores/tasks/agentTask'
import { useTaskStore } from '../../stores/tasks/useTaskStore'

export type Work = 'running' | 'waiting'

/** By conversation: whether the agent works there, or waits for an answer. */
export function useWork(): Partial<Record<string, Work>> {
  // The shallow comparison avoids a render when a task changes but the map's entries stay equal.
  return useTaskStore(
    useShallow(({ tasks }) =>
      Object.fromEntries(
        tasks.filter((task) => !isOver(task)).map((task) => [task.conversationId, workOf(task)]),
      ),
    ),
  )
}

const workOf = ({ prompts = [], approvals = [] }: AgentTask): Work =>
  prompts.length + approvals.length > 0 ? 'waiting' : 'running'
