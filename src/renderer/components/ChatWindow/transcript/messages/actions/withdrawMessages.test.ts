/*
 * Checks which file changes a withdrawal finds and undoes, and that it goes ahead unasked when
 * there are none. The conversation and task stores are the real ones, while `hostApi` is stubbed.
 * Each test starts with five messages, of which three answers belong to tasks with file changes.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { ChatMessage } from '../../../../../../shared/conversation'
import { createTestStorage, openTestWindow } from '../../../../../storage/testStorage'
import type { AgentTask } from '../../../../../stores/tasks/agentTask'

vi.mock('../../../../../services/session/authSession', () => ({ getCurrentUser: () => ({ id: 'ann' }) }))

// Storage and window are set up before the stores load. The stores are therefore imported
// dynamically below, as static imports would run ahead of these calls.
createTestStorage()
openTestWindow()
const { beginConversation, conversationById } =
  await import('../../../../../stores/conversations/conversationStore')
const { useTaskStore } = await import('../../../../../stores/tasks/useTaskStore')
const { changedFiles, restoreFiles, useWithdrawal, withdrawMessages } = await import('./withdrawMessages')

const change = (filePath: string, backupId: string) => ({
  ...{ filePath, backupId, toolName: '', toolCallId: backupId, resolved: false, isNewFile: false },
  ...{ diff: { original: '', modified: '' }, backupCount: 1, taskBackupCount: 1, historyBackupCount: 0 },
})
const task = (id: string, ...fileChanges: ReturnType<typeof change>[]): AgentTask => ({
  ...{ id, title: '', goal: '', status: 'completed', steps: [], createdAt: 1, updatedAt: 1 },
  ...{ toolCallsCount: 0, shape: 0, fileChanges },
})
/**
 * A task id makes the message an answer linked to that task; without one it is the user's.
 */
const message = (id: string, taskId?: string): ChatMessage => ({
  ...{ id, role: taskId ? 'assistant' : 'user', content: id, timestamp: 1 },
  ...(taskId && { agentPhaseData: { taskId, status: 'completed', goal: '', steps: [] } }),
})

/**
 * Plays the host: changes to `stuck.ts` fail and the others succeed. Given `b4` for `a.ts` and
 * `b5` for `stuck.ts`, it returns `b4` as undone and `b5` as left.
 */
const undoChanges = vi.fn(async (changes: { filePath: string; backupId: string }[]) => {
  const ids = (isStuck: boolean) =>
    changes.flatMap(({ filePath, backupId }) => ((filePath === 'stuck.ts') === isStuck ? backupId : []))
  return { success: true, undone: ids(false), left: ids(true).map((backupId) => ({ backupId, error: '' })) }
})

beforeEach(() => {
  // The mock is shared, and the first recorded call is read below, so calls of an earlier test
  // must go.
  undoChanges.mockClear()
  vi.stubGlobal('hostApi', {
    agent: { undoChanges },
    database: { create: async () => ({}), update: async () => ({}), findAll: async () => ({ items: [] }) },
    conversations: { change: async () => 'stored' },
  })
  const messages = [
    message('u1'),
    message('a1', 't1'),
    message('u2'),
    message('a2', 't2'),
    message('a3', 't3'),
  ]
  beginConversation({ id: 'c', title: '', createdAt: 1, mode: 'craft', messages })
  // Listed newest first, unlike the messages, so the expected order `b2` to `b5` shows that the
  // messages determine it.
  const tasks = [
    task('t3', change('a.ts', 'b4'), change('stuck.ts', 'b5')),
    task('t2', change('a.ts', 'b2'), change('a.ts', 'b3')),
    task('t1', change('a.ts', 'b1')),
  ]
  useTaskStore.setState({ tasks })
})

const from = (messageId: string) => ({ conversationId: 'c', messageId, reason: 'withdraw' as const })
const filesSince = (messageId: string) => changedFiles(from(messageId), useTaskStore.getState().tasks)

it('restores files to their state before the removed messages, and reports those that fail', async () => {
  withdrawMessages(from('u2'))
  expect(useWithdrawal.getState().withdrawal).toMatchObject({ messageId: 'u2' })
  // Nothing is removed yet, because changed files make `withdrawMessages` store the request and
  // wait for the user.
  expect(conversationById('c')?.messages).toHaveLength(5)
  // From `u2` on, `a.ts` has `b2`, `b3` and `b4`, and `stuck.ts` has `b5`. The change `b1` belongs
  // to the earlier `a1`.
  expect(filesSince('u2').map(({ path, changes }) => [path, changes.length])).toEqual([
    ['a.ts', 3],
    ['stuck.ts', 1],
  ])
  expect(await restoreFiles(from('u2'), new Set())).toMatchObject({ left: [{ path: 'stuck.ts' }] })
  const [[changes] = [[]]] = undoChanges.mock.calls
  expect(changes.map(({ backupId }) => backupId)).toEqual(['b2', 'b3', 'b4', 'b5'])
  // Undone changes no longer count as open, so `a.ts` is gone from this list, but from `u1` on it
  // still has `b1`.
  expect(filesSince('u2').map(({ path }) => path)).toEqual(['stuck.ts'])
  expect(filesSince('u1').map(({ path }) => path)).toEqual(['a.ts', 'stuck.ts'])
})

it('does not ask when no file was changed, because the messages can be restored', async () => {
  useTaskStore.setState({ tasks: [] })
  withdrawMessages(from('u2'))
  // Can be checked at once, since `applyRevert` empties the store before its first wait.
  expect(useWithdrawal.getState().withdrawal).toBeUndefined()
  // The removal itself finishes later and `withdrawMessages` returns no promise, so the result is
  // polled.
  await vi.waitFor(() =>
    expect(conversationById('c')).toMatchObject({
      messages: [{ id: 'u1' }, { id: 'a1' }],
      withdrawnParts: [{ after: 'a1', count: 3 }],
    }),
  )
})
