import { expect, test } from 'vitest'
import type { PlanStep, Requirement, WorkStatus } from '../../../shared/agent/work'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { afterVerify, completeAnsweredQuestion, beforeFinalize, beforeExecute, skipVerify } from './nodeHooks'

const state = (changed: Partial<AgentState>): AgentState => ({ ...emptyState(), ...changed })
const step = (status: WorkStatus): PlanStep => ({ description: 'step', status })
const requirement = (status: WorkStatus, steps = 0): Requirement => ({
  title: 'r',
  description: '',
  priority: 'high',
  dependencies: [],
  status,
  steps: Array.from({ length: steps }, () => ({ action: 'a' })),
})
const call = (name: string, success = true) => ({
  name,
  success,
  args: {},
  result: '',
  duration: 0,
  timestamp: 0,
})

test('a task that is sent back always finds a step to do', () => {
  const done = { plan: [step('done')], currentStepIndex: 1, iterationCount: 1 }
  const messages = [{ role: 'user' as const, content: '还有临时文件' }]
  expect(beforeExecute(state({ ...done, messages }))).toEqual({
    plan: [step('done'), { description: '还有临时文件', status: 'pending' }],
    currentStepIndex: 1,
  })
  const guided = { humanInterventionAction: 'guide', humanInterventionGuidance: '换个端口' } as const
  expect(beforeExecute(state({ ...done, messages, ...guided })).plan?.[1]?.description).toBe('换个端口')
  expect(beforeExecute(state({ ...done, iterationCount: 0 }))).toEqual({})
  expect(beforeExecute(state({ plan: [step('done'), step('pending')], iterationCount: 1 }))).toEqual({})
})

test('only a requirement that ran is judged', () => {
  const requirements = [requirement('pending')]
  const ran = { requirements, requirementExecuted: true, completedByLLM: true, goal: '做一个网页' }
  expect(skipVerify(state({ requirements }))).toEqual({})
  expect(skipVerify(state(ran))).toBeUndefined()
  expect(skipVerify(state({ ...ran, requirementVerified: true }))).toEqual({
    requirementExecuted: false,
    requirementRetryCount: 0,
  })
  expect(skipVerify(state({}))).toBeUndefined()
})

test('a requirement that the model has left open is not judged by what lies there; an answered question is done', () => {
  const ran = { requirements: [requirement('running')], requirementExecuted: true, goal: '做一个网页' }
  const messages = [{ role: 'assistant' as const, content: '缺少密码' }]
  const open = { requirementVerified: false, requirementExecuted: false, requirementRetryCount: 1 }
  const rejected = skipVerify(state({ ...ran, messages }))
  expect(rejected).toMatchObject({ ...open, requirements: [{ status: 'running' }] })
  expect(rejected?.requirements?.[0]?.reason).toContain('缺少密码')
  expect(skipVerify(state({ ...ran, verifiedDone: true }))).toBeUndefined()
  expect(skipVerify(state({ ...ran, completedByLLM: true, goal: '怎么运行？' }))).toMatchObject({
    requirements: [{ status: 'done' }],
    currentRequirementIndex: 1,
    requirementVerified: true,
  })
})

test('the model hears why verification failed, or that it should come to an end', () => {
  const blocked = {
    overallStatus: 'blocked',
    verificationReport: '构建失败',
    targetPriority: '先修构建',
  } as const
  const order = (from: Partial<AgentState>, update: Partial<AgentState>) =>
    afterVerify(state(from), update).messages?.[0]?.content
  expect(order({}, blocked)).toContain('构建失败\n\n先修构建')
  expect(order({ consecutiveEvalNo: 4 }, blocked)).toContain('【系统校验结果】')
  expect(order({ consecutiveEvalNo: 4 }, {})).toContain('你已连续 4 次')
  expect(order({}, { overallStatus: 'deploy-ready', verificationReport: '全部通过' })).toBeUndefined()
  expect(afterVerify(state({}), { requirementVerified: true })).toMatchObject({
    consecutiveEvalNo: 0,
    consecutiveEvalYes: 0,
  })
})

test.each([
  ['这个项目是做什么的', 'no_action_needed', true],
  ['怎么运行这个项目？', 'no_action_needed', true],
  ['修复登录页的报错', 'no_action_needed', false],
  ['这个项目是做什么的', 'file-read', false],
])('the goal %s, closed by %s, counts as answered: %s', (goal, name, isAnswered) => {
  const task = state({ goal, toolExecutions: [call(name)], plan: [step('running')] })
  expect(completeAnsweredQuestion(task)).toEqual(
    isAnswered ? { status: 'completed', plan: [step('done')] } : undefined,
  )
})

test('before finalize the plan takes over how its requirements ended', () => {
  const requirements = [requirement('done', 2), requirement('failed'), requirement('pending')]
  const plan = Array.from({ length: 4 }, () => step('pending'))
  expect(beforeFinalize(state({ requirements, plan })).plan?.map(({ status }) => status)).toEqual([
    'done',
    'done',
    'failed',
    'pending',
  ])
})

test.each([
  [{ humanInterventionAction: 'abort' as const }, 'failed'],
  [{ status: 'failed' as const }, 'failed'],
  [{ gateResults: { build: { ok: false, detail: '' } } }, 'failed'],
])('work that is all done counts as such only when nothing speaks against it: %o', (against, last) => {
  const settled = beforeFinalize(state({ plan: [step('done'), step('done')], ...against }))
  expect(settled.plan?.map(({ status }) => status)).toEqual(['done', last])
})
