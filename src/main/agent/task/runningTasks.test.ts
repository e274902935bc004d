/*
 * Checks how nested and parallel tasks share identity, cancellation and the page. Most tests open
 * a parent with `runInTask` and start a child inside its callback, since a task becomes a child
 * only through the context in which it is started. The running tasks live in one map for the whole
 * module, so each test has to let its tasks end before the next one counts them.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test } from 'vitest'
import type { AgentEvent } from '../../../shared/agent/events'
import { currentTask } from '../../base/program/taskContext'
import { awaitToolApproval, answerApproval } from './questions/approvals'
import { pageTaskId, registerStepAbort, runInTask, runningTasks, triggerStepAbort } from './runningTasks'
import type { Task } from './Task'

test('a task started inside another becomes its child, stops with it, and uses its id for the page', async () => {
  await runInTask({ taskId: 'team' }, (team) =>
    runInTask({ taskId: 'role' }, async (role) => {
      // The pause makes the checks run after an asynchronous gap, where the current task must
      // still be the child and not its parent.
      await wait(1)
      expect(currentTask()?.taskId).toBe('role')
      expect(pageTaskId('role')).toBe('team')
      team.cancel()
      // No wait is needed: the abort listener that `runInTask` puts on the parent's signal cancels
      // the child synchronously.
      expect(role.signal.aborted).toBe(true)
    }),
  )
  expect(currentTask()).toBeUndefined()
  // The child has left the map by now, so `pageTaskId` falls back to the id it was given.
  expect(pageTaskId('role')).toBe('role')
})

test('stopping a child leaves its parent running', async () => {
  await runInTask({ taskId: 'a' }, async (task) => {
    await runInTask({ taskId: 'a-buildfix-1' }, async (repair) => repair.cancel())
    // Only the child listens to its parent's signal, so a cancellation travels inwards and not
    // outwards.
    expect(task.signal.aborted).toBe(false)
  })
})

test('parallel tasks are isolated, and a failed task is removed', async () => {
  const seen = await Promise.all(
    ['one', 'two'].map((taskId) =>
      runInTask({ taskId }, async () => {
        // Both tasks wait at the same time, so a current task kept in a plain shared variable
        // would give 'two' twice.
        await wait(2)
        return currentTask()?.taskId
      }),
    ),
  )
  expect(seen).toEqual(['one', 'two'])
  const failed = runInTask({ taskId: 'parent' }, () =>
    runInTask({ taskId: 'child' }, () => Promise.reject(new Error('no'))),
  )
  await expect(failed).rejects.toThrow('no')
  // The error passes through both levels, and the `finally` block of each removes its own task.
  expect(runningTasks()).toEqual([])
})

test('events, questions and steps of a child use the parent’s id, but its end does not end the parent', async () => {
  const sent: [event: string, value: unknown][] = []
  // Only the outer task gets this page, so whatever the child sends can arrive here only by way of
  // its parent.
  const page = {
    send: (_name: string, event: string, ...values: unknown[]) => void sent.push([event, values[0]]),
  }
  const usage = { prompt: 1, completion: 2, total: 3 }
  await runInTask({ taskId: 'team', page }, async (team) => {
    await runInTask({ taskId: 'role' }, async ({ stream, outcome }) => {
      stream.emitStatus('thinking')
      stream.accumulateTokenUsage(usage)
      const consent = awaitToolApproval({
        taskId: 'role',
        toolCallId: '1',
        toolName: 'file-delete',
        args: {},
        reason: '会删除文件',
        subject: 'a',
        isDestructive: true,
      })
      // The question was asked under 'role' but is answered under 'team', the only id that the
      // page knows.
      expect(answerApproval('team', 'file-delete', true)).toBe(true)
      expect(await consent).toBe(true)
      let isSkipped = false
      registerStepAbort('role', () => (isSkipped = true))
      expect(triggerStepAbort('team')).toBe(true)
      expect(isSkipped).toBe(true)
      // Registering without a function marks the step as ended, so the next trigger finds nothing
      // to skip.
      registerStepAbort('role')
      expect(triggerStepAbort('team')).toBe(false)
      outcome.report({ kind: 'error' })
    })
    expect(team.stream.getAccumulatedTokenUsage()).toEqual(usage)
    expect(team.stream.hasEnded).toBe(false)
    team.stream.emitStatus('running')
  })
  const events = sent.flatMap(([name, value]) => (name === 'onEvent' ? [value as AgentEvent] : []))
  expect(events.every(({ taskId }) => taskId === 'team')).toBe(true)
  const types = events.map(({ type, data }) => (type === 'status_change' ? data.status : type))
  // The two 'skippable' events come from the two registrations; triggering the skip sends none.
  // The child's error adds no event, and the parent can still send 'running' after it.
  expect(types).toEqual(['thinking', 'question_closed', 'skippable', 'skippable', 'running'])
  expect(sent.find(([name]) => name === 'onPendingToolApproval')?.[1]).toMatchObject({ taskId: 'team' })
})

test('an ended task is garbage-collected, even with listeners on its abort signal', async () => {
  setFlagsFromString('--expose-gc')
  // The flag affects contexts created after it is set, so `gc` is fetched from a new one.
  const collectGarbage = runInNewContext('gc') as () => void
  const ended: WeakRef<Task>[] = []
  await runInTask({ taskId: 'team' }, async () => {
    for (let at = 0; at < 5; at++)
      await runInTask({ taskId: `role-${at}` }, async (task) => {
        ended.push(new WeakRef(task))
        // The listener refers to its own task, as a real one might. This cycle alone must not keep
        // the task alive once it has ended.
        task.signal.addEventListener('abort', () => task.stream.silence())
        await wait(1)
      })
    // The parent is still running here, so an abort listener left on its signal would hold all
    // five children.
    await wait(5)
    collectGarbage()
    expect(ended.filter((task) => task.deref()).length).toBeLessThan(2) // the last one may still be referenced by the stack
  })
})
