import { expect, it } from 'vitest'
import type { TurnEnding } from '../../../../shared/agent/ending'
import { type AgentState, emptyState } from '../../task/state/AgentState'
import { buildFinalResultText } from './buildFinalResultText'

const said = (content: string) => [{ role: 'assistant' as const, content }]
const text = (state: Partial<AgentState>, ending: TurnEnding = { kind: 'done' }) =>
  buildFinalResultText({ ...emptyState(), messages: said('做好了。'), ...state }, ending)

it('a plain answer stays as it is', async () => {
  expect(await text({ messages: said('【思考过程】嗯【/思考过程】【回答】42【/回答】') })).toBe('42')
})

it('unfinished work names each reason, and quotes the check that fails', async () => {
  const reasons = ['readme.md 没有改成', '构建没有通过：TS2304']
  const gateResults = { build: { ok: false, detail: 'a.ts(1): error TS2304: x', calls: 2 } }
  const told = await text({ gateResults }, { kind: 'unfinished', reasons })
  expect(told).toBe(`做好了。

⚠️ 任务未完成：${'  '}
· readme.md 没有改成${'  '}
· 构建没有通过：TS2304

\`\`\`
a.ts(1): error TS2304: x
\`\`\``)
})

it('what the user has to give is told once', async () => {
  const waiting = (need: string) => text({ messages: said('端口用哪个？') }, { kind: 'waiting', need })
  expect(await waiting('端口用哪个？')).toBe('端口用哪个？')
  expect(await waiting('请给出端口')).toBe('端口用哪个？\n\n请给出端口')
})
