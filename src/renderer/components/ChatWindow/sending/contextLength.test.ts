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
