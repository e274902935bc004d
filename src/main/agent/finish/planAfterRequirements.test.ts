/*
 * Checks how requirements of different lengths are laid over a flat list of plan steps.
 */
import { expect, test } from 'vitest'
import type { PlanStep, Requirement, WorkStatus } from '../../../shared/agent/work'
import { planAfterRequirements } from './planAfterRequirements'

const step = (status: WorkStatus): PlanStep => ({ description: 'step', status })
const requirement = (status: WorkStatus, steps = 0): Requirement => ({
  title: 'r',
  description: '',
  priority: 'high',
  dependencies: [],
  status,
  steps: Array.from({ length: steps }, () => ({ action: 'a' })),
})

test('plan steps get the status of their requirements', () => {
  // The first requirement covers two plan steps, the others one each because their step lists are
  // empty: 2 + 1 + 1 gives the four steps below.
  const requirements = [requirement('done', 2), requirement('failed'), requirement('pending')]
  const plan = Array.from({ length: 4 }, () => step('pending'))
  const statuses = planAfterRequirements(plan, requirements).map(({ status }) => status)
  expect(statuses).toEqual(['done', 'done', 'failed', 'pending'])
})
