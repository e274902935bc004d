/*
 * Checks what a task gets back from its checkpoint: the requirement to resume at, which files
 * count as new and which folders stay allowed. The records are written by hand or built by
 * checkpointOf, without any storage.
 */
import { expect, test } from 'vitest'
import type { WorkStatus } from '../../../../shared/agent/work'
import { emptyState } from '../state/AgentState'
import { checkpointOf, restoreCheckpoint } from './checkpointRecord'

const messages = [{ role: 'user' as const, content: '改一下' }]

// Index 2 of 4 is still inside the list, so nothing changes. Index 4 of 4 is past the end, so the
// failed requirements become pending and work resumes at the first, index 1. With all done, the
// index stays at 2.
test.each<[WorkStatus[], number, number, WorkStatus[]]>([
  [['done', 'failed', 'running', 'pending'], 2, 2, ['done', 'failed', 'running', 'pending']],
  [['done', 'failed', 'failed', 'done'], 4, 1, ['done', 'pending', 'pending', 'done']],
  [['done', 'done'], 2, 2, ['done', 'done']],
])('requirements with status %j and index %i resume at %i', (statuses, next, at, expected) => {
  const requirements = statuses.map((status) => ({ title: '', description: '', dependencies: [], status }))
  const restored = restoreCheckpoint({ goal: '做一个网页', requirements, currentRequirementIndex: next })
  expect(restored?.currentRequirementIndex).toBe(at)
  expect(restored?.requirements?.map(({ status }) => status)).toEqual(expected)
})

test('a file that the task has created still counts as new after resuming', () => {
  const write = { name: 'file-write', args: {}, result: '', success: true, duration: 0, timestamp: 0 }
  const toolExecutions = [
    { ...write, changedFiles: ['/w/new'], beforeContent: null },
    { ...write, changedFiles: ['/w/old'], beforeContent: '旧' },
  ]
  // Only a null beforeContent is stored, so the old text '旧' comes back as undefined, which still
  // differs from null.
  const restored = restoreCheckpoint(checkpointOf({ ...emptyState(), messages, toolExecutions }))
  expect(restored?.toolExecutions?.map(({ beforeContent }) => beforeContent)).toEqual([null, undefined])
})

test('allowed folders are kept when a task resumes', () => {
  const record = checkpointOf({ ...emptyState(), messages, allowedPaths: ['/w/lib'] })
  expect(restoreCheckpoint(record)?.allowedPaths).toEqual(['/w/lib'])
  // Folders are filtered again on reading, so a stored '/' is dropped without losing '/w/lib'.
  expect(restoreCheckpoint({ ...record, allowedPaths: ['/', '/w/lib'] })?.allowedPaths).toEqual(['/w/lib'])
})
