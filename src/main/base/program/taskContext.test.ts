import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { currentTask, pageTaskId, runInTask } from './taskContext'

test('a task started inside another is its child, stops with it, and is known to the page by its parent', async () => {
  const parent = new AbortController()
  const child = new AbortController()
  await runInTask({ taskId: 'team', signal: parent.signal }, () =>
    runInTask({ taskId: 'role', signal: child.signal }, async () => {
      await wait(1)
      expect(currentTask()?.taskId).toBe('role')
      expect(pageTaskId('role')).toBe('team')
      parent.abort()
      expect(currentTask()?.signal.aborted).toBe(true)
      expect(child.signal.aborted).toBe(false)
    }),
  )
  expect(currentTask()).toBeUndefined()
  expect(pageTaskId('role')).toBe('role')
})

test('stopping a child leaves its parent running', async () => {
  const child = new AbortController()
  await runInTask({ taskId: 'a', signal: new AbortController().signal }, async () => {
    await runInTask({ taskId: 'a-buildfix-1', signal: child.signal }, () => child.abort())
    expect(currentTask()?.signal.aborted).toBe(false)
  })
})

test('a task entered twice under one id is not its own parent', async () => {
  const signal = new AbortController().signal
  await runInTask({ taskId: 'a', signal }, async () => {
    await runInTask({ taskId: 'a', signal }, () => expect(pageTaskId('a')).toBe('a'))
    expect(pageTaskId('a')).toBe('a')
  })
})

test('tasks side by side do not see each other, and a failure leaves nothing behind', async () => {
  const signal = new AbortController().signal
  const seen = await Promise.all(
    ['one', 'two'].map((taskId) =>
      runInTask({ taskId, signal }, async () => {
        await wait(2)
        return currentTask()?.taskId
      }),
    ),
  )
  expect(seen).toEqual(['one', 'two'])
  const failed = runInTask({ taskId: 'parent', signal }, () =>
    runInTask({ taskId: 'child', signal }, () => Promise.reject(new Error('no'))),
  )
  await expect(failed).rejects.toThrow('no')
  expect(pageTaskId('child')).toBe('child')
})
