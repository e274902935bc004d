import { expect, test } from 'vitest'
import type { Requirement } from '../../../shared/agent/work'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { type Next, routes } from './routes'

const requirement: Requirement = {
  title: 'r',
  description: '',
  priority: 'high',
  dependencies: [],
  status: 'pending',
}
const two = [requirement, requirement]

const table: [keyof typeof routes, Partial<AgentState>, Next][] = [
  ['start', {}, 'execute'],
  ['start', { startNode: 'analyze' }, 'analyze'],
  ['analyze', { error: 'x' }, 'handleError'],
  ['analyze', {}, 'execute'],
  ['execute', { error: 'x', humanInterventionAction: 'abort' }, 'handleError'],
  ['execute', { humanInterventionAction: 'abort' }, 'finalize'],
  ['execute', { humanInterventionAction: 'skip' }, 'verify'],
  ['verify', { error: 'x' }, 'handleError'],
  ['verify', {}, 'completion_check'],
  ['verify', { requirements: two, currentRequirementIndex: 2, verifiedDone: true }, 'finalize'],
  ['verify', { requirements: two, currentRequirementIndex: 1, requirementVerified: true }, 'execute'],
  ['verify', { requirements: two, requirementRetryCount: 1 }, 'execute'],
  ['verify', { requirements: two, requirementRetryCount: 2 }, 'human_intervention'],
  ['human_intervention', { error: 'x' }, 'handleError'],
  ['human_intervention', { humanInterventionAction: 'retry' }, 'execute'],
  ['human_intervention', { humanInterventionAction: 'guide' }, 'execute'],
  [
    'human_intervention',
    { humanInterventionAction: 'skip', requirements: two, currentRequirementIndex: 1 },
    'execute',
  ],
  [
    'human_intervention',
    { humanInterventionAction: 'skip', requirements: two, currentRequirementIndex: 2 },
    'finalize',
  ],
  ['human_intervention', { humanInterventionAction: 'abort', requirements: two }, 'finalize'],
  ['completion_check', { error: 'x', status: 'executing' }, 'handleError'],
  ['completion_check', { status: 'completed' }, 'finalize'],
  ['completion_check', { status: 'failed' }, 'finalize'],
  ['completion_check', { status: 'executing' }, 'execute'],
  ['finalize', {}, 'reflect'],
]

test.each(table)('after %s, %o goes to %s', (from, state, next) => {
  expect(routes[from]({ ...emptyState(), ...state })).toBe(next)
})
