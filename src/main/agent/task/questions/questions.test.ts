import { expect, test, vi } from 'vitest'
import { AI_DECIDES } from '../../../../shared/agent/decisionAnswer'
import type { DecisionPrompt } from '../../../../shared/agent/events'
import { StreamingManager } from '../stream/StreamingManager'
import { HumanDecisionManager } from './HumanDecisionManager'
import {
  askAboutFailedCheck,
  reportErrorToUser,
  requestPlanApproval,
  requestStepConfirmation,
} from './questions'

function user({ isUnattended = false } = {}) {
  const stream = new StreamingManager('t')
  const stop = new AbortController()
  const asked: DecisionPrompt[] = []
  const output: string[] = []
  stream.onEvent(({ type, data }) => {
    if (type === 'user_prompt') asked.push(data)
    if (type === 'question_closed') output.push(data.id)
    if (type === 'stream') output.push(data.content.trim())
  })
  return { decisions: new HumanDecisionManager(stream, stop.signal, { isUnattended }), stop, asked, output }
}

type Ask = (decisions: HumanDecisionManager) => Promise<unknown>
const error: Ask = (decisions) => reportErrorToUser(decisions, 'npm ERR! EACCES: no', '需求「首页」')
const check: Ask = (decisions) => askAboutFailedCheck(decisions, '测试没有通过：sum')
const call = { toolName: 'file-write', args: { path: 'a', content: 'x'.repeat(2000) } }
const step: Ask = (decisions) => requestStepConfirmation(decisions, '写文件', call)
const plan: Ask = (decisions) => requestPlanApproval(decisions, [{ description: 'one', status: 'pending' }])

test.each<[string, Ask, string, number | undefined, object]>([
  ['error', error, '', 0, { action: 'retry' }],
  ['error', error, '', 1, { action: 'skip' }],
  ['error', error, '🛑 终止任务 → 完全停止当前任务', undefined, { action: 'abort' }],
  ['error', error, ' 用 sudo 以外的办法 ', undefined, { action: 'modify', choiceText: '用 sudo 以外的办法' }],
  ['error', error, AI_DECIDES, undefined, { action: 'modify', choiceText: '请自行判断并继续' }],
  ['check', check, '', 0, { action: 'retry' }],
  ['check', check, '', 1, { action: 'skip' }],
  ['check', check, '先装依赖', undefined, { action: 'modify', choiceText: '先装依赖' }],
  ['step', step, '', 0, { confirmed: true }],
  ['step', step, '', 1, { confirmed: false }],
  ['step', step, AI_DECIDES, undefined, { confirmed: true }],
  ['step', step, '改成 b', undefined, { confirmed: true, modified: true, choiceText: '改成 b' }],
  ['plan', plan, '', 0, { approved: true }],
  ['plan', plan, '', 2, { approved: false }],
  ['plan', plan, AI_DECIDES, undefined, { approved: true }],
  ['plan', plan, '修改: 先测试', undefined, { approved: false, modification: '修改: 先测试' }],
])('the %s question interprets "%s" (%s)', async (_kind, ask, text, index, meaning) => {
  const { decisions } = user()
  const answer = ask(decisions)
  decisions.answer(text, index)
  expect(await answer).toEqual(meaning)
})

test('a question contains the problem and suggestions', async () => {
  const { decisions, asked } = user()
  void error(decisions)
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  expect(asked[0]?.question).toContain('操作：需求「首页」\n问题：没有权限')
  expect(asked[0]?.suggestions).toContain('换一个有权限的目录')
})

test('the confirmation of a step contains the complete call', async () => {
  const { decisions, asked } = user()
  void step(decisions)
  await vi.waitFor(() => expect(asked).toMatchObject([{ type: 'step_confirm', call }]))
})

test('a typed answer is shown as a message', async () => {
  const { decisions, asked, output } = user()
  const answer = plan(decisions)
  decisions.answer('先写测试')
  await answer
  expect(output).toEqual(['📌 你的回答：先写测试', asked[0]?.promptId])
})

test('a question that times out shows a notice and closes', async () => {
  const { decisions, asked, output } = user()
  const timeout = { ms: 5, notice: '留在这里' }
  const answer = await decisions.requestDecision({ type: 'workspace', question: '？', options: [], timeout })
  expect(answer.timedOut).toBe(true)
  expect(output).toEqual(['⏱️ 没有等到回答，留在这里', asked[0]?.promptId])
})

test('an unattended task asks nothing, and ends at an error that needs the user', async () => {
  const { decisions, asked, output } = user({ isUnattended: true })
  const timeout = { ms: 60_000, notice: '留在这里' }
  const answer = await decisions.requestDecision({ type: 'workspace', question: '？', options: [], timeout })
  expect(answer.choiceIndex).toBe(-1)
  expect(await error(decisions)).toEqual({ action: 'abort' })
  expect(await plan(decisions)).toEqual({ approved: true })
  expect(asked).toEqual([])
  expect(output).toEqual(['⏱️ 无人值守，留在这里'])
})

test('a stopped task closes its question and asks no new ones', async () => {
  const { decisions, stop, asked, output } = user()
  const answer = error(decisions)
  stop.abort()
  await expect(answer).rejects.toThrow('用户强制打断')
  await expect(error(decisions)).rejects.toThrow('用户强制打断')
  expect(asked).toHaveLength(1)
  expect(output).toEqual([asked[0]?.promptId])
  expect(decisions.answer('', 0)).toBe(false)
})
