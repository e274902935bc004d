import { expect, test } from 'vitest'
import type { PlanStep, Requirement, WorkStatus } from '../../../shared/agent/work'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { planAfterRequirements, skipVerify } from './nodeHooks'

const state = (changed: Partial<AgentState>): AgentState => ({ ...emptyState(), ...changed })
const step = (status: WorkStatus): PlanStep => ({ description: 'step', status })
const requirement = (status: WorkStatus, steps = 0): Requirement => ({
  title: 'r',
  description: '',
  priority: 'high',
  dependencies: [],
  status,
  steps: Array.from({ length: steps }, () => ({ action: 'a' })),
})

test('only a requirement that ran is judged', () => {
  const requirements = [requirement('pending')]
  const ran = { requirements, requirementExecuted: true }
  expect(skipVerify(state({ requirements }))).toEqual({})
  expect(skipVerify(state(ran))).toBeUndefined()
  expect(skipVerify(state({ ...ran, requirementVerified: true }))).toEqual({
    requirementExecuted: false,
    requirementRetryCount: 0,
  })
  expect(skipVerify(state({}))).toBeUndefined()
})

test('the plan takes over how its requirements ended', () => {
  const requirements = [requirement('done', 2), requirement('failed'), requirement('pending')]
  const plan = Array.from({ length: 4 }, () => step('pending'))
  const statuses = planAfterRequirements(plan, requirements).map(({ status }) => status)
  expect(statuses).toEqual(['done', 'done', 'failed', 'pending'])
})
