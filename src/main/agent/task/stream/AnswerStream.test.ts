/*
 * Checks how AnswerStream divides a model's output between the text on the page and the status
 * line. `record` connects it to a real StreamingManager and collects both kinds of events, while
 * fake timers drive batching and the progress interval.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { AnswerStream } from './AnswerStream'
import { StreamingManager } from './StreamingManager'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function record(withTools: boolean) {
  const stream = new StreamingManager('t')
  const statuses: string[] = []
  let text = ''
  stream.onEvent(({ type, data }) => {
    if (type === 'status_change') statuses.push(data.message)
    if (type === 'stream') text += data.content
  })
  const answer = new AnswerStream(
    stream,
    { answer: 'a', thinking: 't' },
    withTools ? () => '写入' : undefined,
  )
  return { answer, statuses, text: () => text }
}

it('a long call in the text is hidden, but its length is shown as progress', () => {
  const { answer, statuses, text } = record(true)
  // The 600 ms after a piece exceed the 500 ms between progress updates, so the third piece
  // already shows a count; the second only opens the call.
  for (const piece of ['我来写。\n', '<function=file-write>\n<parameter=content>\n', '一二三', '四五六']) {
    answer.options.onStream?.(piece)
    vi.advanceTimersByTime(600)
  }
  answer.end('我来写。')
  expect(text()).toBe('我来写。\n')
  // Index 0 is the waiting status that the constructor sends.
  expect(statuses.slice(1, 3)).toEqual(['✍️ 正在回答…', '✍️ 正在准备操作…'])
  expect(statuses.at(-1)).toMatch(/正在准备操作…（已写 \d+ 字）/)
})

it('an answer that quotes calls is shown completely if no tools were offered', () => {
  const { answer, text } = record(false)
  const example = '这样写：\n{"tool_calls": [{"name": "file-write"}]}\n<invoke name="a">'
  answer.options.onStream?.(example)
  answer.end()
  vi.advanceTimersByTime(100)
  expect(text()).toBe(example)
})
