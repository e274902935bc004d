import type { AgentStep } from '../../../../../shared/agent/events'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'

export interface StepPlace {
  taskId: string
  at: number
}

/** A step as it stands now: running texts grow without a new row. */
export const useStep = ({ taskId, at }: StepPlace): AgentStep | undefined =>
  useTaskStore(({ tasks }) => tasks.find(({ id }) => id === taskId)?.steps[at])
