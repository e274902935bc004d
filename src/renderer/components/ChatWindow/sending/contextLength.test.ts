import { expect, it } from 'vitest'
import type { ChatMessage } from '../../../../shared/conversation'
import { lastMessagesWithin } from './contextLength'

const said = ['一', '二二', '三三三'].map((content): ChatMessage => ({
  id: content,
  role: 'user',
  content,
  timestamp: 1,
}))

it.each([
  [6, ['一', '二二', '三三三']],
  [5, ['二二', '三三三']],
  [1, ['三三三']],
])('sends only the last messages that fit into %i tokens', (length, expected) => {
  expect(lastMessagesWithin(length, said).map(({ content }) => content)).toEqual(expected)
})

it('cuts a long attached text instead of sending more than the model can read', () => {
  const files = [{ id: 'f', name: '日志.txt', type: 'text' as const, size: 900, content: '错'.repeat(900) }]
  const [asked, , last] = lastMessagesWithin(100, [{ ...said[0]!, files }, said[1]!, said[2]!])
  expect(asked?.files?.[0]?.content).toBe(`${'错'.repeat(60)}\n（后面还有 840 字，这里没有附上）`)
  expect(last).toBe(said[2])
})
