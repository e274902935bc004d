/*
 * Pins down the decisions that the pipeline makes around its nodes, without running a node or a
 * model. The states start from emptyState() and change just the fields that a case is about.
 * Several helpers return a partial update, and there an empty object and undefined differ: the
 * graph takes the first as the finished result and skips the node, while the second lets the node
 * run.
 */
import { expect, test } from 'vitest'
import type { PlanStep, Requirement, WorkStatus } from '../../../shared/agent/work'
import { type AgentState, emptyState } from '../task/state'
import {
  afterVerify,
  answeredQuestion,
  settledWork,
  stateForVerify,
  stepForSentBackTask,
  verdictWithoutCheck,
} from './aroundNodes'

const state = (changed: Partial<AgentState>): AgentState => ({ ...emptyState(), ...changed })
const step = (status: WorkStatus): PlanStep => ({ description: 'step', status })
const requirement = (status: WorkStatus, steps = 0): Requirement => ({
  title: 'r',
  description: '',
  priority: 'high',
  dependencies: [],
  category: 'other',
  status,
  steps: Array.from({ length: steps }, () => ({ action: 'a' })),
})
/**
 * Has no `changedFiles`, so even a successful call built here doesn't prove that a file was
 * written.
 */
const call = (name: string, success = true) => ({
  name,
  success,
  args: {},
  result: '',
  duration: 0,
  timestamp: 0,
})

test('a task that is sent back always finds a step to do', () => {
  // Index 1 is past the end of the one-step plan, so without an added step the execute node would
  // have nothing to do.
  const done = { plan: [step('done')], currentStepIndex: 1, iterationCount: 1 }
  const messages = [{ role: 'user' as const, content: '还有临时文件' }]
  expect(stepForSentBackTask(state({ ...done, messages }))).toEqual({
    plan: [step('done'), { description: '还有临时文件', status: 'pending' }],
    currentStepIndex: 1,
  })
  // Guidance from a person wins over the last message as the text of the new step.
  const guided = { humanInterventionAction: 'guide', humanInterventionGuidance: '换个端口' } as const
  expect(stepForSentBackTask(state({ ...done, messages, ...guided })).plan?.[1]?.description).toBe('换个端口')
  // Nothing is added before the first iteration, nor, in the next case, while the plan still has a
  // pending step.
  expect(stepForSentBackTask(state({ ...done, iterationCount: 0 }))).toEqual({})
  expect(stepForSentBackTask(state({ plan: [step('done'), step('pending')], iterationCount: 1 }))).toEqual({})
})

test('only a requirement that ran is judged', () => {
  const requirements = [requirement('pending')]
  const ran = { requirements, requirementExecuted: true }
  // The requirement hasn't run: the empty update skips the check and changes nothing.
  expect(verdictWithoutCheck(state({ requirements }))).toEqual({})
  expect(verdictWithoutCheck(state(ran))).toBeUndefined()
  // It is already verified, so the check is skipped and the flag and retry count are reset for the
  // next requirement.
  expect(verdictWithoutCheck(state({ ...ran, requirementVerified: true }))).toEqual({
    requirementExecuted: false,
    requirementRetryCount: 0,
  })
  expect(verdictWithoutCheck(state({}))).toBeUndefined()
})

test('the project is left unjudged until the task has written to it', () => {
  // Neither call counts as a write: the command lists no changed files, and the file-write failed.
  const calls = [call('shell-exec'), call('file-write', false)]
  const write = { ...call('file-write'), changedFiles: ['/ws/a.ts'] }
  const task = state({ category: 'code-task', toolExecutions: calls })
  expect(stateForVerify(task).category).toBe('')
  expect(stateForVerify({ ...task, toolExecutions: [...calls, write] }).category).toBe('code-task')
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
  // Without a report the message is about the number of evaluations in a row; with one, as in the
  // case before, the report's heading comes first.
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
  // Undefined hands the decision to the completionCheck node.
  expect(answeredQuestion(task)).toEqual(
    isAnswered ? { status: 'completed', plan: [step('done')] } : undefined,
  )
})

test('before finalize the plan takes over how its requirements ended', () => {
  // The requirements take 2 + 1 + 1 plan steps, as one without steps still owns one, which matches
  // the four steps of the plan.
  const requirements = [requirement('done', 2), requirement('failed'), requirement('pending')]
  const plan = Array.from({ length: 4 }, () => step('pending'))
  expect(settledWork(state({ requirements, plan })).plan?.map(({ status }) => status)).toEqual([
    'done',
    'done',
    'failed',
    'pending',
  ])
})

test.each([
  [{ humanInterventionAction: 'abort' as const }, 'failed'],
  [{ gateResults: { build: { ok: false, detail: '' } } }, 'failed'],
  [{ gateResults: { lint: { ok: false, detail: '' } } }, 'done'],
])('work that is all done counts as such only when nothing speaks against it: %o', (against, last) => {
  // A failed build or an abort turns the last step to failed and leaves the first one done; a
  // failed lint changes neither.
  const settled = settledWork(state({ plan: [step('done'), step('done')], ...against }))
  expect(settled.plan?.map(({ status }) => status)).toEqual(['done', last])
})
