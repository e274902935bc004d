/*
 * Checks the events that StreamingManager hands to its listeners: their ids, shortened and masked
 * texts, the batching of streamed pieces and the summed token usage. Each test gets its own
 * manager from `watched`, which collects events in the order they are sent. The last time used for
 * operation ids is kept at module level, so the tests share it.
 */
import { expect, test, vi } from 'vitest'
import type { AgentEvent } from '../../../../shared/agent/events'
import { hideKey } from '../../../base/program/maskSecrets'
import { StreamingManager } from './StreamingManager'

function watched() {
  const stream = new StreamingManager('t')
  const events: AgentEvent[] = []
  stream.onEvent((event) => events.push(event))
  return { stream, events }
}

/**
 * Narrows the event to the two types whose data is a step, so that a wrong event fails here and
 * not in a later comparison.
 */
const stepOf = (event: AgentEvent | undefined) => {
  if (event?.type !== 'step' && event?.type !== 'stream') throw new Error('no step')
  return event.data
}

test('a call and its result share an id, and their texts are shortened', () => {
  const { stream, events } = watched()
  const args = { path: 'a.ts', edits: [{ text: 'x'.repeat(2000) }] }
  const call = { name: 'file-write', args, id: 'call-1' }
  // Without a result the call goes out as `tool_call`; a result that isn't empty makes it a
  // `tool_result`.
  stream.emitToolCall({ ...call, cwd: '/ws' })
  stream.emitToolCall({ ...call, result: 'y'.repeat(2000), status: 'success', backupId: 'backup-1' })
  const [asked, result] = events.map(stepOf)
  expect(asked).toMatchObject({ id: 'call-1', type: 'tool_call', content: '🔧 file-write | path: a.ts' })
  expect(asked?.metadata).toEqual({
    toolName: 'file-write',
    args: { path: 'a.ts', edits: [{ text: `${'x'.repeat(1000)}...(截断)` }] },
    cwd: '/ws',
  })
  expect(result).toMatchObject({ id: 'call-1', type: 'tool_result', metadata: { backupId: 'backup-1' } })
  expect(result?.metadata.result).toHaveLength(500)
  // The caller's arguments must stay whole: only the event's copy is cut.
  expect(args.edits[0]?.text).toHaveLength(2000)
})

test('API keys are masked in results', () => {
  const { stream, events } = watched()
  hideKey('any-form-of-key')
  stream.emitToolCall({ name: 'shell-exec', args: {}, result: 'OPENAI_API_KEY=any-form-of-key\nHOME=/root' })
  expect(stepOf(events[0]).metadata.result).toBe('OPENAI_API_KEY=***\nHOME=/root')
})

test('operation lines in the same millisecond get different ids', () => {
  const { stream, events } = watched()
  // Many of these calls fall into one millisecond, where each id counts up from the last one used.
  for (let line = 0; line < 50; line++) stream.emitOperation(`line ${line}`)
  expect(new Set(events.map((event) => stepOf(event).id)).size).toBe(50)
})

test('the first piece of a text is sent immediately, the following ones are batched and sent before the next event', () => {
  vi.useFakeTimers()
  const { stream, events } = watched()
  const say = (...pieces: string[]) => pieces.forEach((piece) => stream.emitStream(piece, 'answer', true))
  const texts = () => events.splice(0).map((event) => stepOf(event).content)
  say('它', '一圈', '一圈')
  expect(texts()).toEqual(['它'])
  // Both 一圈 have waited for the timer and arrive joined. 地 and 转 then wait too, and must still
  // come before 想 and the end event.
  vi.advanceTimersByTime(30)
  say('地', '转')
  expect(texts()).toEqual(['一圈一圈'])
  stream.emitStream('想', 'thinking', true)
  stream.emitStreamEnd('answer')
  expect(texts()).toEqual(['地转', '想', ''])
  // After this pause the next piece counts as a first one again and isn't held back.
  vi.advanceTimersByTime(100)
  say('再来')
  expect(texts()).toEqual(['再来'])
  vi.useRealTimers()
})

test('token usage is summed and sent with the complete event', () => {
  const { stream, events } = watched()
  stream.accumulateTokenUsage({ prompt: 1, completion: 2, total: 3, cacheHitRate: 0.5 })
  stream.accumulateTokenUsage({ prompt: 1, completion: 2, total: 3, cacheHitRate: 0.2, estimated: true })
  // No `tokenUsage` is passed, so the sum 3 + 3 = 6 is sent. The hit rate stays 0.5 instead of
  // averaging to 0.35, and one estimated part marks the whole as estimated.
  stream.emitComplete({ result: 'done', files: [] })
  expect(events[0]?.data).toMatchObject({ tokenUsage: { total: 6, cacheHitRate: 0.5, estimated: true } })
})
