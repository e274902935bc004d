/*
 * Checks how toolCardStatus turns a call's result, or the lack of one, into the status that the
 * page shows.
 */
import { expect, it } from 'vitest'
import type { AgentStep } from './events'
import { toolCardStatus } from './toolCardStatus'

const result = (status?: string): AgentStep => ({
  ...{ id: 'call-1', type: 'tool_result', content: '', timestamp: 0 },
  metadata: { status },
})

it('counts a result as successful only if its status says so or is missing', () => {
  const statuses = [
    'success',
    undefined,
    'error',
    'failed',
    'skipped_duplicate',
    'user_modified',
    'skipped_by_user',
  ]
  // "failed" isn't in the table of known statuses, so it falls back to "error".
  expect(statuses.map((status) => toolCardStatus(result(status), true))).toEqual([
    'success',
    'success',
    'error',
    'error',
    'rejected',
    'rejected',
    'skipped-by-user',
  ])
  // Whether the task is running matters only while the call has no result.
  expect([true, false].map((isRunning) => toolCardStatus(undefined, isRunning))).toEqual([
    'running',
    'interrupted',
  ])
})
