/*
 * Checks the pure decisions around the verify node and the transfer of requirement statuses to the
 * plan. The states start from emptyState(), so a case shows just the fields that its decision
 * depends on.
 */
import { expect, test } from 'vitest'
import type { PlanStep, Requirement, WorkStatus } from '../../../shared/agent/work'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { acceptUnchanged, planAfterRequirements, skipVerify } from './nodeHooks'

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

test('only an executed requirement is verified', () => {
  const requirements = [requirement('pending')]
  const ran = { requirements, requirementExecuted: true }
  // Neither flag is set, which stands for a run that failed. The empty update skips verification
  // so that the run can be repeated.
  expect(skipVerify(state({ requirements }))).toEqual({})
  expect(skipVerify(state(ran))).toBeUndefined()
  expect(skipVerify(state({ ...ran, requirementVerified: true }))).toEqual({
    requirementExecuted: false,
    requirementRetryCount: 0,
  })
  expect(skipVerify(state({}))).toBeUndefined()
})

test.each([
  ['was never told about them', { requirementRetryCount: 0 }, true, false],
  ['has changed something since', {}, false, false],
  ['has closed it again without a change', {}, true, true],
])(
  'a requirement whose checks fail is accepted from a model that %s',
  (_case, changed, isReportKnown, isAccepted) => {
    // `changed` comes last so that the first case can set the retry count back to 0, meaning that
    // no earlier rejection was reported to the model.
    const judged = state({ requirements: [requirement('running')], requirementRetryCount: 1, ...changed })
    const rejected = { isReportKnown, requirementVerified: false, requirementRetryCount: 2 }
    const update = acceptUnchanged(judged, rejected)
    // Acceptance moves the index from 0 to 1. Otherwise the very same update object must come
    // back, which toBe checks by identity.
    if (isAccepted)
      expect(update).toMatchObject({ requirements: [{ status: 'done' }], currentRequirementIndex: 1 })
    else expect(update).toBe(rejected)
  },
)

test('plan steps get the status of their requirements', () => {
  // The owners by plan position are done, done, failed, pending. Just done and failed are copied,
  // so the last step keeps the status that it had in the plan.
  const requirements = [requirement('done', 2), requirement('failed'), requirement('pending')]
  const plan = Array.from({ length: 4 }, () => step('pending'))
  const statuses = planAfterRequirements(plan, requirements).map(({ status }) => status)
  expect(statuses).toEqual(['done', 'done', 'failed', 'pending'])
})
