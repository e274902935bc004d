import { useShallow } from 'zustand/shallow'
import { isOver, type AgentTask } from '../../stores/tasks/agentTask'
import { useTaskStore } from '../../stores/tasks/useTaskStore'

/** "waiting": for the user's answer. */
export type RunState = 'running' | 'waiting' | 'completed' | 'error' | 'cancelled'

/** By conversation, as far as an agent works there now. How its last task ended stands in the conversation. */
export function useRunStates(): Partial<Record<string, RunState>> {
  return useTaskStore(
    useShallow(({ tasks }) =>
      Object.fromEntries(
        tasks.filter((task) => !isOver(task)).map((task) => [task.conversationId, stateOf(task)]),
      ),
    ),
  )
}

const stateOf = ({ prompts = [], approvals = [] }: AgentTask): RunState =>
  prompts.length + approvals.length > 0 ? 'waiting' : 'running'
