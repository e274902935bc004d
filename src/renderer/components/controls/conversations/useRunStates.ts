import { useShallow } from 'zustand/shallow'
import { useAnswerStore } from '../../../stores/answers/useAnswerStore'
import { isOver, type AgentTask, type EndState } from '../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'

/** "waiting": for the user's answer. */
export type RunState = 'running' | EndState

type RunStates = Partial<Record<string, RunState>>

/** By conversation, as far as something is worked on there now. How the last task ended stands in the conversation. */
export function useRunStates(): RunStates {
  const answering = useAnswerStore(
    useShallow(({ answers }) => Object.values(answers).map((answer) => answer?.conversationId)),
  )
  const tasks = useTaskStore(
    useShallow(({ tasks }) =>
      Object.fromEntries(
        tasks.filter((task) => !isOver(task)).map((task) => [task.conversationId, stateOf(task)]),
      ),
    ),
  )
  return { ...Object.fromEntries(answering.map((id) => [id, 'running' as const])), ...tasks }
}

/** What a closed list must not hide: that somewhere in it the agent works, or rather that it waits. */
export function urgentState(conversations: { id: string }[], states: RunStates): RunState | undefined {
  const present = conversations.map(({ id }) => states[id])
  return (['waiting', 'running'] as const).find((state) => present.includes(state))
}

const stateOf = ({ prompts = [], approvals = [] }: AgentTask): RunState =>
  prompts.length + approvals.length > 0 ? 'waiting' : 'running'
