import { expect, it } from 'vitest'
import { toConversationSummary, type ChatMessage } from './conversation'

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

it('tells how a task ended for as long as its answer is the last word', () => {
  const answer = {
    id: 'a',
    role: 'assistant' as const,
    content: '',
    timestamp: 1,
    agentPhaseData: { taskId: 't', status: 'error', goal: '', steps: [] as [] },
  }
  const statusAfter = (...messages: ChatMessage[]) =>
    toConversationSummary({ id: 'c', title: 'c', mode: 'craft', createdAt: 0, messages }).taskStatus
  expect(statusAfter(answer)).toBe('error')
  expect(statusAfter(answer, { id: 'b', role: 'assistant', content: '好了', timestamp: 2 })).toBeUndefined()
})
