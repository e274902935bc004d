import { expect, it } from 'vitest'
import { toConversationSummary } from './conversation'

it('previews the last message that says something', () => {
  const preview = (...contents: [role: 'user' | 'system', content: string][]) =>
    toConversationSummary({
      id: 'a',
      title: 'a',
      mode: 'chat',
      createdAt: 0,
      messages: contents.map(([role, content]) => ({ id: 'm', role, content, timestamp: 0 })),
    }).preview
  expect(preview(['user', 'one\ntwo'], ['system', 'hidden'], ['user', ' \n '])).toBe('one two')
  expect(preview(['system', 'hidden'])).toBe('(无内容)')
  expect(preview(['user', 'x'.repeat(100)])).toBe(`${'x'.repeat(80)}…`)
})
