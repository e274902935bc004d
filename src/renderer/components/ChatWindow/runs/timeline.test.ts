/*
 * Checks how a recorded run is condensed and how its beginning is described to a new task. One
 * recording serves most tests: a thought streamed in 2000 pieces, two calls made in parallel with
 * their results, and the ending.
 */
import { expect, it } from 'vitest'
import type { AgentEvent, AgentStep } from '../../../../shared/agent/events'
import { forkText, timelineOf } from './timeline'

/**
 * The pieces have different ids and share only the stream group, by which they become one thought.
 */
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
const step = (type: AgentStep['type'], id: string, metadata: AgentStep['metadata']): AgentEvent => ({
  type: 'step',
  taskId: 't',
  data: { id, type, content: '', timestamp: 2001, metadata },
})

/**
 * Both calls precede both results, so the expected order below shows that each result is moved up
 * to its call.
 */
const events: AgentEvent[] = [
  ...Array.from({ length: 2000 }, (_, at) => piece(at === 0 ? '先看看 ' : '。', at)),
  step('tool_call', 'a', { toolName: 'file-read', args: { path: 'a.txt' } }),
  step('tool_call', 'b', { toolName: 'file-read', args: { path: 'b.txt' } }),
  step('tool_result', 'a', {
    toolName: 'file-read',
    result: '{"totalLines": 2, "content": "第一行\\n第二行"}',
  }),
  step('tool_result', 'b', {
    ...{ toolName: 'file-read', args: { path: 'b.txt' }, status: 'error' },
    result: '{"success": false, "path": "b.txt", "error": "没有\\n这个文件"}',
  }),
  { type: 'complete', taskId: 't', data: { result: '读完了', files: [], toolExecutions: [] } },
]

// The text comes before the number of lines although the record has them the other way round. The
// path of b.txt isn't repeated, as its result carries the call's arguments.
it('summarises thousands of events as a few entries', () => {
  const [thought, ...others] = timelineOf('t', events)
  expect(thought!.label).toBe('思考')
  expect(others.map(({ label, text }) => [label, text])).toEqual([
    ['file-read', 'a.txt'],
    ['工具结果', '内容：第一行 第二行 共几行：2'],
    ['file-read', 'b.txt'],
    ['执行失败', '问题：没有 这个文件'],
    ['已完成', '读完了'],
  ])
})

// A completing event follows the other ending here and must not replace it.
it.each([
  ['cancelled', '已停止'],
  ['error', '没有完成'],
])('does not show a run with the ending "%s" as completed', (status, label) => {
  const end: AgentEvent = { type: 'status_change', taskId: 't', data: { status, message: '' } }
  expect(timelineOf('t', [end, events.at(-1)!]).map(({ label }) => label)).toEqual([label])
})

// Forking at 2 includes entries 0 and 1, the thought and the first call, but not that call's
// result. The thought is far longer than the limit, hence the ellipsis.
it('describes the previous steps to a new task in one short line each', () => {
  const [head, thought, call, ...others] = forkText(timelineOf('t', events), 2).split('\n')
  expect(head).toBe('【任务回放 · 分叉点 #2】')
  expect(thought).toMatch(/^\[思考\] 先看看 。+…$/)
  expect(call).toBe('[file-read] a.txt')
  expect(others).toEqual([])
  expect(forkText(timelineOf('t', events), 0)).toBe('【任务回放 · 分叉点 #0】')
})
