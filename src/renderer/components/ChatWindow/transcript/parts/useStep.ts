import type { AgentStep } from '../../../../../shared/agent/events'
import { taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'

export interface StepPlace {
  taskId: string
  at: number
}

/** Returns the current state of a step. Running texts grow in the store without creating a new row. */
export const useStep = ({ taskId, at }: StepPlace): AgentStep | undefined =>
  useTaskStore(() => taskById(taskId)?.steps[at])
