import { useShallow } from 'zustand/shallow'
import { useAnswerStore } from '../../../stores/answers/useAnswerStore'
import { isOver, isWaitingForUser, type EndState } from '../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'

/** "waiting": the task needs an answer from the user. */
export type RunState = 'running' | EndState

type RunStates = Partial<Record<string, RunState>>

/**
 * Returns the states of all conversations in which something is running, by id. The result of the last task
 * is stored in the conversation.
 */
export function useRunStates(): RunStates {
  const answering = useAnswerStore(
    useShallow(({ answers }) => Object.values(answers).map((answer) => answer?.conversationId)),
  )
  const tasks = useTaskStore(
    useShallow(({ tasks }) =>
      Object.fromEntries(
        tasks
          .filter((task) => !isOver(task))
          .map((task) => [task.conversationId, isWaitingForUser(task) ? 'waiting' : 'running']),
      ),
    ),
  )
  return { ...Object.fromEntries(answering.map((id) => [id, 'running' as const])), ...tasks }
}

/**
 * Returns the state to show for a closed list: "waiting"
 * if any conversation waits for the user, else "running".
 */
export function urgentState(conversations: { id: string }[], states: RunStates): RunState | undefined {
  const present = conversations.map(({ id }) => states[id])
  return (['waiting', 'running'] as const).find((state) => present.includes(state))
}
