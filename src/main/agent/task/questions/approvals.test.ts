import { afterEach, beforeEach, expect, it, vi } from 'vitest'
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
  ['nobody answers, and something would be lost', true, () => minutes(3), false],
  ['nobody answers, and nothing is lost by it', false, () => minutes(2), true],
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
  ['another call asks', false, () => void ask(), false],
])('a call when %s', async (_, isDestructive, then, runs) => {
  await runInTask({ taskId: 't' }, async (task) => {
    const answer = ask(isDestructive)
    await then(task)
    const isAllowed = await Promise.race([answer, minutes(1).then(() => 'still waiting')])
    expect(isAllowed).toBe(runs)
    task.cancel()
  })
})

it('a second answer finds nothing that waits', async () => {
  await runInTask({ taskId: 't' }, async () => {
    const answer = ask()
    expect(answerApproval('t', 'file-delete', true)).toBe(true)
    await answer
    expect(answerApproval('t', 'file-delete', true)).toBe(false)
  })
})
