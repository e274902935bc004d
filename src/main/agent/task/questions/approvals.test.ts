import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { emptyRequest } from '../AcceptedRequest'
import { runInTask } from '../runningTasks'
import type { Task } from '../Task'
import { answerApproval, awaitToolApproval } from './approvals'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const ask = (isDestructive = true) =>
  awaitToolApproval({
    taskId: 't',
    toolCallId: '1',
    toolName: 'file-delete',
    args: {},
    reason: '会删除文件',
    subject: 'a',
    isDestructive,
  })

const minutes = (count: number) => vi.advanceTimersByTimeAsync(count * 60_000)

it.each<[string, boolean, (task: Task) => unknown, boolean]>([
  ['the user allows it', true, () => answerApproval('t', 'file-delete', true), true],
  ['the user refuses it', false, () => answerApproval('t', 'file-delete', false), false],
  ['nobody answers, and the call is destructive', true, () => minutes(3), false],
  ['nobody answers, and the call is harmless', false, () => minutes(2), true],
  ['the task is stopped', false, (task) => task.cancel(), false],
  [
    'the task is stopped right after the user has allowed it',
    true,
    (task) => {
      answerApproval('t', 'file-delete', true)
      task.cancel()
    },
    false,
  ],
  ['another call asks for approval', false, () => void ask(), false],
])('runs or cancels a call when %s', async (_, isDestructive, then, runs) => {
  await runInTask({ taskId: 't' }, async (task) => {
    const answer = ask(isDestructive)
    await then(task)
    const isAllowed = await Promise.race([answer, minutes(1).then(() => 'still waiting')])
    expect(isAllowed).toBe(runs)
    task.cancel()
  })
})

it('a second answer to the same approval returns false', async () => {
  await runInTask({ taskId: 't' }, async () => {
    const answer = ask()
    expect(answerApproval('t', 'file-delete', true)).toBe(true)
    await answer
    expect(answerApproval('t', 'file-delete', true)).toBe(false)
  })
})

it.each<[string, Partial<Task>, string, boolean | 'asks']>([
  ['the listed files', {}, '/w/photos/a.jpg', true],
  ['another file', {}, '/w/thesis.docx', 'asks'],
  ['another file, after a consent for the whole task', { isTrusted: true }, '/w/thesis.docx', true],
])('one consent covers %s: %o', async (_, more, path, runs) => {
  const request = { taskId: 't', toolCallId: '1', toolName: 'shell-exec', args: {}, reason: '', subject: '' }
  const remove = (path: string, isUndoable = true) =>
    awaitToolApproval({ ...request, isDestructive: true, isUndoable, deletes: [{ path, name: path }] })
  const soon = (answer: Promise<boolean>) => Promise.race([answer, minutes(1).then(() => 'asks')])
  await runInTask({ taskId: 't' }, async (task) => {
    const first = remove('/w/photos')
    answerApproval('t', 'shell-exec', true)
    expect(await first).toBe(true)
    Object.assign(task, more)
    expect(await soon(remove(path))).toBe(runs)
    expect(await soon(remove(path, false))).toBe('asks')
    task.cancel()
  })
})

it.each<[string, Partial<Parameters<typeof awaitToolApproval>[0]>, boolean]>([
  ['can be undone', { isUndoable: true }, true],
  ['is harmless', { isDestructive: false }, true],
  ['is destructive', {}, false],
  ['was allowed in an earlier attended run', { subject: 'npm publish', folder: '/w' }, true],
  ['was allowed in another folder', { subject: 'npm publish', folder: '/v' }, false],
])('in an unattended task a call that %s is decided immediately', async (_, more, runs) => {
  const allowedCalls = [{ toolName: 'shell-exec', subject: 'npm publish', folder: '/w' }]
  const request = { ...emptyRequest, context: { isUnattended: true, allowedCalls } }
  await runInTask({ taskId: 't', request }, async (task) => {
    const messages: string[] = []
    task.stream.onEvent((event) => void messages.push(JSON.stringify(event)))
    const request = { taskId: 't', toolCallId: '1', toolName: 'shell-exec', args: {}, subject: '' }
    const permits = { hosts: ['registry.example.com'] }
    const answer = awaitToolApproval({
      ...{ ...request, reason: '会删除 a.txt', isDestructive: true, permits },
      ...more,
    })
    expect(await Promise.race([answer, minutes(0.01)])).toBe(runs)
    expect(messages.join().includes('会删除 a.txt')).toBe(more.isDestructive !== false)
    expect(task.permissions.hosts).toEqual(more.folder === '/w' ? permits.hosts : [])
  })
})

it('an approval grants the requested permissions to the task and its nested tasks', async () => {
  const request = { taskId: 't', toolCallId: '1', toolName: 'shell-exec', args: {}, reason: '', subject: '' }
  await runInTask({ taskId: 't' }, async () => {
    const permitted = async (path: string, isAllowed: boolean) => {
      const answer = awaitToolApproval({ ...request, isDestructive: true, permits: { reads: [path] } })
      answerApproval('t', 'shell-exec', isAllowed)
      await answer
    }
    await permitted('/home/ann/.ssh', true)
    await permitted('/home/ann/.gnupg', false)
    await runInTask({ taskId: 'inner' }, async ({ permissions }) =>
      expect(permissions).toMatchObject({ reads: ['/home/ann/.ssh'], changes: [], hosts: [] }),
    )
  })
})
