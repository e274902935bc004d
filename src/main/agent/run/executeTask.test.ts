import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { ModelError } from '../../models/request/ModelError'
import { reportErrorToUser } from '../task/questions/questions'
import type { AgentNodes } from '../task/nodes'
import { answerDecision, runInTask } from '../task/runningTasks'
import {
  endEvents,
  scriptedNodes,
  scriptedProvider,
  scriptedServices,
  startTask,
  untilTaskStops,
} from '../testAgent'

/** Waits longer than the default, for slow machines. */
const until = (check: () => void) => vi.waitFor(check, { timeout: 10_000 })

afterEach(() => vi.unstubAllEnvs())

function start(
  changed: Partial<AgentNodes> = {},
  { goal = '整理文件', mode = 'craft', llmProvider = scriptedProvider(), taskId = 't' } = {},
) {
  const { nodes, visited } = scriptedNodes(changed)
  const services = scriptedServices(nodes)
  return { visited, services, ...startTask({ taskId, request: { goal, mode }, llmProvider, services }) }
}

const failed = '请求失败，请重试'

const ends: [string, Partial<AgentNodes>, string[], object][] = [
  ['finalize calls the task completed', {}, ['status completed', 'complete the result'], { success: true }],
  [
    'finalize calls it failed',
    { execute: async () => ({ iterationCount: 1 }) },
    ['status error', 'complete the result'],
    { success: false, result: 'the result' },
  ],
  [
    'a node throws',
    { execute: () => Promise.reject(new ModelError('key', 'no')) },
    [`error ${failed}`, 'status error', `complete ${failed}`],
    { success: false, error: failed, result: failed },
  ],
  [
    'reflect throws after the verdict',
    { reflect: () => Promise.reject(new Error('no memory')) },
    ['status completed', 'complete the result'],
    { success: true },
  ],
]

test.each(ends)('when %s, the page and the caller get the result', async (_when, changed, last, result) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const goal = '整理这个文件夹里所有的照片，按照年份和月份放进不同的子文件夹里，并且写一份清单'
  const task = start(changed, { goal })
  const { events } = task
  const answer = await task.result
  expect(answer).toMatchObject(result)
  expect(answer.error !== undefined).toBe('error' in result)
  expect(endEvents(events).slice(-last.length)).toEqual(last)
  expect(endEvents(events).filter((event) => event.startsWith('complete'))).toHaveLength(1)
})

test('the cause of an error is explained before the general message', async () => {
  const { events, result } = start({ execute: () => Promise.reject(new ModelError('key', 'no')) })
  await result
  const texts = events.map((event) => (event.type === 'stream' ? event.data.content : event.type))
  expect(texts.findIndex((text) => text.includes('拒绝了密钥'))).toBe(texts.indexOf('error') - 1)
})

test('a stop during a node is reported immediately, and no events follow', async () => {
  let nodeEnded = false
  const { task, result, events, visited, services } = start({
    async execute(_state, { stream, toolRegistry }) {
      await untilTaskStops().catch(() => {})
      await wait(30)
      stream.emitOperation('too late')
      await expect(async () => toolRegistry.executeTool('file-write', {})).rejects.toThrow()
      nodeEnded = true
      return { iterationCount: 1 }
    },
  })
  await until(() => expect(visited).toContain('execute'))
  task.cancel()
  expect(endEvents(events).slice(-2)).toEqual(['status cancelled', 'complete 任务已被取消'])
  const eventCount = events.length
  expect(await result).toMatchObject({ success: false, result: '任务已被取消' })
  expect((await result).error).toBeUndefined()
  expect(nodeEnded).toBe(true)
  expect(events).toHaveLength(eventCount)
  expect(visited).toEqual(['execute'])
  expect(services.slots.log).toEqual(['acquire t', 'settle t 整理文件', 'release t'])
})

test('the time limit is paused while a question waits for the user', async () => {
  vi.stubEnv('QUORVEL_TASK_TIMEOUT_MS', '400')
  const { result } = start({
    async verify(_state, { decisionMgr }) {
      setTimeout(() => answerDecision('t', '蓝色'), 600)
      await decisionMgr.requestDecision({ type: 'step_confirm', question: '什么颜色？', options: [] })
      return {}
    },
  })
  expect(await result).toMatchObject({ success: true })
})

test('a task fails after the time limit, and an invalid limit is ignored', async () => {
  vi.stubEnv('QUORVEL_TASK_TIMEOUT_MS', '40')
  const { events, result } = start({ execute: untilTaskStops })
  expect(await result).toMatchObject({ success: false, error: failed })
  expect(endEvents(events).slice(-3)).toEqual([`error ${failed}`, 'status error', `complete ${failed}`])
  vi.stubEnv('QUORVEL_TASK_TIMEOUT_MS', 'soon')
  expect(await start().result).toMatchObject({ success: true })
})

test('an endless task is finalized with its current result', async () => {
  const { result, visited } = start({
    execute: async (state) => ({ iterationCount: state.iterationCount + 1 }),
    completionCheck: async () => ({ mustRepair: true }),
  })
  expect(await result).toMatchObject({ success: false, result: 'the result' })
  expect(visited.filter((name) => name === 'finalize')).toHaveLength(1)
  expect(visited.length).toBeLessThanOrEqual(51)
})

test('without a slot nothing runs, and the slot is released even if the settlement fails', async () => {
  const { nodes, visited } = scriptedNodes()
  const services = scriptedServices(nodes)
  services.slots.acquire = () => Promise.reject(new Error('满了'))
  await expect(startTask({ request: { goal: '整理文件' }, services }).result).rejects.toThrow('满了')
  expect(visited).toEqual([])
  vi.spyOn(console, 'warn').mockReturnValue()
  services.slots.acquire = async () => {}
  services.slots.settle = () => Promise.reject(new Error('no'))
  await startTask({ request: { goal: '整理文件' }, services }).result
  expect(services.slots.log).toEqual(['release t'])
})

test('a nested task asks questions under its parent’s id, and stops with it', async () => {
  const team = runInTask({ taskId: 'team' }, async (task) => {
    const role = start(
      {
        async execute(_state, { decisionMgr }) {
          const answer = await reportErrorToUser(decisionMgr, 'boom', 'requirement')
          expect(answer).toEqual({ action: 'retry' })
          return untilTaskStops()
        },
      },
      { taskId: 'team-role-0' },
    )
    await until(() => expect(answerDecision('team', '🔄 重试 → 让 AI 再试一次', 0)).toBe(true))
    task.cancel()
    return role.result
  })
  expect(await team).toMatchObject({ success: false, result: '任务已被取消' })
})

const modes: [string, string, string, string[]][] = [
  ['a question in ask mode', '天空为什么是蓝的', 'ask', []],
  ['work', '整理文件', 'craft', ['execute', 'verify', 'completionCheck', 'finalize', 'reflect']],
  [
    'planning first',
    '整理文件',
    'plan',
    ['analyze', 'execute', 'verify', 'completionCheck', 'finalize', 'reflect'],
  ],
]

test.each(modes)('%s runs only the necessary nodes', async (_what, goal, mode, nodes) => {
  const llmProvider = scriptedProvider('the answer')
  const { visited, events, ...task } = start({}, { goal, mode, llmProvider })
  const result = await task.result
  expect(visited).toEqual(nodes)
  expect(result).toMatchObject({ success: true, result: nodes.length > 0 ? 'the result' : 'the answer' })
  expect(endEvents(events).slice(-2)).toEqual(['status completed', `complete ${result.result}`])
  expect(JSON.stringify(events)).not.toContain('sk-secret-key')
})
