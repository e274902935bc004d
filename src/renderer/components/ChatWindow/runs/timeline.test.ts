import { expect, it } from 'vitest'
import type { AgentEvent, AgentStep } from '../../../../shared/agent/events'
import { forkText, timelineOf } from './timeline'

const piece = (content: string, at: number): AgentEvent => ({
  type: 'stream',
  taskId: 't',
  data: {
    id: `s${at}`,
    type: 'stream',
    content,
    timestamp: at,
    metadata: { streamGroupId: 'g', isDelta: true, isStreaming: true },
  },
})
const step = (type: AgentStep['type'], metadata: AgentStep['metadata'], at: number): AgentEvent => ({
  type: 'step',
  taskId: 't',
  data: { id: 'call', type, content: '', timestamp: at, metadata },
})

const events: AgentEvent[] = [
  ...Array.from({ length: 2000 }, (_, at) => piece(at === 0 ? '先看看 ' : '。', at)),
  step('tool_call', { toolName: 'file-read', args: { path: 'a.txt' } }, 2001),
  step('tool_result', { toolName: 'file-read', result: '第一行\n第二行' }, 2002),
  { type: 'complete', taskId: 't', data: { result: '读完了', files: [], toolExecutions: [] } },
]

it('tells thousands of events as what the agent did', () => {
  expect(timelineOf('t', events).map(({ label }) => label)).toEqual(['思考', 'file-read', '工具结果', '完成'])
})

it('tells a new task what came before, each in a short line', () => {
  const [head, thought, call, ...others] = forkText(timelineOf('t', events), 2).split('\n')
  expect(head).toBe('【任务回放 · 分叉点 #2】')
  expect(thought).toMatch(/^\[思考\] 先看看 。+…$/)
  expect(call).toBe('[file-read] a.txt')
  expect(others).toEqual([])
  expect(forkText(timelineOf('t', events), 0)).toBe('【任务回放 · 分叉点 #0】')
})
