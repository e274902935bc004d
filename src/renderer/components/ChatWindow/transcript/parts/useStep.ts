import type { AgentStep } from '../../../../../shared/agent/events'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'

export interface StepPlace {
  taskId: string
  at: number
}

/** Returns the current state of a step. Running texts grow in the store without creating a new row. */
export const useStep = ({ taskId, at }: StepPlace): AgentStep | undefined =>
  useTaskStore(({ tasks }) => tasks.find(({ id }) => id === taskId)?.steps[at])
