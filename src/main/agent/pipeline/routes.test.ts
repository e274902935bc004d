/*
 * Checks the route table row by row, each row giving a node, the state fields that matter and the
 * expected next node.
 */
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
/**
 * With two requirements, index 1 still points at one and execute repeats, while index 2 is past
 * the end and leads to verify.
 */
const two = [requirement, requirement]

const table: [keyof typeof routes, Partial<AgentState>, Next][] = [
  ['start', {}, 'execute'],
  ['start', { startNode: 'analyze' }, 'analyze'],
  ['analyze', {}, 'execute'],
  ['execute', { humanInterventionAction: 'abort', requirements: two }, 'finalize'],
  ['execute', {}, 'verify'],
  ['execute', { requirements: two, currentRequirementIndex: 1 }, 'execute'],
  ['execute', { requirements: two, currentRequirementIndex: 2 }, 'verify'],
  ['verify', {}, 'completion_check'],
  ['completion_check', { mustRepair: false }, 'finalize'],
  ['completion_check', { mustRepair: true }, 'execute'],
  ['finalize', {}, 'reflect'],
  ['finalize', { rolesAfter: ['test-engineer'] }, 'end'],
]

test.each(table)('after %s, %o goes to %s', (from, state, next) => {
  // Fields that a row leaves out come from emptyState, so rows with {} also pin its defaults.
  expect(routes[from]({ ...emptyState(), ...state })).toBe(next)
})
