/*
 * Checks how the final text is put together from the model's answer, the ending and the results of
 * the checks. The helper text supplies a finished task with a short answer, and each test replaces
 * only the parts it is about.
 */
import { expect, it } from 'vitest'
import type { TurnEnding } from '../../../../shared/agent/ending'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { type AgentState, emptyState } from '../../task/state/AgentState'
import { buildFinalResultText } from './buildFinalResultText'

const said = (content: string) => [{ role: 'assistant' as const, content }]
const text = (state: Partial<AgentState>, ending: TurnEnding = { kind: 'done' }) =>
  buildFinalResultText({ ...emptyState(), messages: said('做好了。'), ...state }, ending)

it('returns the answer as the model has written it', () => {
  const answer = '【问题】六乘七？\n【回答】42'
  expect(text({ messages: said(answer) })).toBe(answer)
})

it('unfinished work names each reason, and quotes the check that fails', () => {
  const reasons = ['readme.md 没有改成', '构建没有通过：TS2304']
  // The calls field matters: a failed check without it is named among the reasons, but its output
  // isn't quoted.
  const gateResults = { build: { ok: false, detail: 'a.ts(1): error TS2304: x', calls: 2 } }
  const reported = text({ gateResults }, { kind: 'unfinished', reasons })
  expect(reported).toBe(`做好了。

⚠️ 任务未完成：readme.md 没有改成；构建没有通过：TS2304

\`\`\`
a.ts(1): error TS2304: x
\`\`\``)
})

it('a note that several checks share is shown once', () => {
  const skipped = { ok: true, detail: '', note: '它的检查没有运行' }
  // Three checks carry two different notes, which appear in the order of their first use.
  const gateResults = { build: skipped, test: skipped, lint: { ...skipped, note: '有旧的问题' } }
  expect(text({ gateResults })).toBe('做好了。\n\n⚠️ 它的检查没有运行\n\n⚠️ 有旧的问题')
})

it('a question to the user is not repeated', () => {
  // The need is added only if the answer doesn't contain it already, so the first case shows the
  // question once and the second shows both texts.
  const waiting = (need: string) => text({ messages: said('端口用哪个？') }, { kind: 'waiting', need })
  expect(waiting('端口用哪个？')).toBe('端口用哪个？')
  expect(waiting('请给出端口')).toBe('端口用哪个？\n\n请给出端口')
})

const write: ToolExecutionRecord = {
  name: 'file-write',
  args: {},
  result: '',
  success: true,
  duration: 1,
  timestamp: 1,
}

it("the model's reply to failed checks is appended to its answer, unless it has made further changes", () => {
  // One call had been made when the failures were reported. With one record in total nothing has
  // happened since, so both texts are kept; a second record means further work, and the newer
  // answer stands alone.
  const reported = {
    messages: said('这些失败与改动无关。'),
    answerAtLastReport: '标题改好了。',
    callsAtLastReport: 1,
  }
  const answered: TurnEnding = { kind: 'answered' }
  expect(text({ ...reported, toolExecutions: [write] }, answered)).toBe(
    '标题改好了。\n\n这些失败与改动无关。',
  )
  expect(text({ ...reported, toolExecutions: [write, write] }, answered)).toBe('这些失败与改动无关。')
})
