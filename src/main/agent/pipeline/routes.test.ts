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
  ['analyze', {}, 'execute'],
  ['execute', { humanInterventionAction: 'abort' }, 'finalize'],
  ['execute', { humanInterventionAction: 'skip' }, 'verify'],
  ['verify', {}, 'completion_check'],
  ['verify', { requirements: two, currentRequirementIndex: 2 }, 'finalize'],
  ['verify', { requirements: two, currentRequirementIndex: 1, requirementVerified: true }, 'execute'],
  ['verify', { requirements: two, requirementRetryCount: 1 }, 'execute'],
  ['verify', { requirements: two, requirementRetryCount: 2 }, 'human_intervention'],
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
  ['completion_check', { mustRepair: false }, 'finalize'],
  ['completion_check', { mustRepair: true }, 'execute'],
  ['finalize', {}, 'reflect'],
]

test.each(table)('after %s, %o goes to %s', (from, state, next) => {
  expect(routes[from]({ ...emptyState(), ...state })).toBe(next)
})
