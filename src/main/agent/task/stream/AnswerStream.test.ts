import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { AnswerStream } from './AnswerStream'
import { StreamingManager } from './StreamingManager'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function hear(withTools: boolean) {
  const stream = new StreamingManager('t')
  const told: string[] = []
  let text = ''
  stream.onEvent(({ type, data }) => {
    if (type === 'status_change') told.push(data.message)
    if (type === 'stream') text += data.content
  })
  const answer = new AnswerStream(
    stream,
    { answer: 'a', thinking: 't' },
    withTools ? () => '写入' : undefined,
  )
  return { answer, told, text: () => text }
}

it('a long call in the text shows that it grows, and nothing of itself', () => {
  const { answer, told, text } = hear(true)
  for (const piece of ['我来写。\n', '<function=file-write>\n<parameter=content>\n', '一二三', '四五六']) {
    answer.options.onStream?.(piece)
    vi.advanceTimersByTime(600)
  }
  answer.end('我来写。')
  expect(text()).toBe('我来写。\n')
  expect(told.slice(1, 3)).toEqual(['✍️ 正在回答…', '✍️ 正在准备操作…'])
  expect(told.at(-1)).toMatch(/正在准备操作…（已写 \d+ 字）/)
})

it('where no tools were offered, an answer about calls is shown whole', () => {
  const { answer, text } = hear(false)
  const example = '这样写：\n{"tool_calls": [{"name": "file-write"}]}\n<invoke name="a">'
  answer.options.onStream?.(example)
  answer.end()
  vi.advanceTimersByTime(100)
  expect(text()).toBe(example)
})
