import type { PlanStep, Requirement, WorkStatus } from '../../../shared/agent/work'

interface Work {
  requirements: Requirement[]
  plan: PlanStep[]
}

/** What a task is counted by: its requirements, else the steps of its plan. */
export function itemsOf({
  requirements,
  plan,
}: Work): { name: string; status: WorkStatus; reason?: string }[] {
  return requirements.length > 0
    ? requirements.map(({ title, status, reason }) => ({ name: title, status, reason }))
    : plan.map(({ description, status }) => ({ name: description, status }))
}

export function isComplete(work: Work): boolean {
  return itemsOf(work).every(({ status }) => status === 'done')
}
