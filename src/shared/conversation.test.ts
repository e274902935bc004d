import { expect, it } from 'vitest'
import {
  changeOf,
  toConversationSummary,
  withChange,
  type ChatMessage,
  type Conversation,
  type WithdrawnPart,
} from './conversation'

it('uses the last visible message with text as the preview', () => {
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

it('includes the task status while its answer is the last message', () => {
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

const part = (id: string, isBack?: true): WithdrawnPart => ({
  ...{ id, after: '', count: 1, isAnswer: false, withdrawnAt: 1 },
  ...(isBack && { isBack }),
})
const conversation = (...withdrawnParts: WithdrawnPart[]): Conversation => ({
  ...{ id: 'c', title: '', createdAt: 1, mode: 'chat', messages: [], withdrawn: ['u1'], withdrawnParts },
})

it('deletes quiet messages in every version, also in one that still counts them', () => {
  const said = (timestamp: number, isQuiet?: true): ChatMessage => ({
    ...{ id: `${timestamp}`, role: 'user', content: '', timestamp },
    ...(isQuiet && { isQuiet }),
  })
  const whole: Conversation = {
    ...conversation(),
    withdrawn: [],
    messages: [said(1), said(2, true), said(3, true)],
  }
  const shorter = { ...whole, dropped: { until: 2, count: 1 }, messages: [said(1), said(3, true)] }
  const stored = withChange(whole, changeOf(whole, shorter))
  expect(stored?.messages.map(({ id }) => id)).toEqual(['1', '3'])
  const elsewhere = { ...whole, messages: [...whole.messages, said(4)] }
  expect(withChange(stored, changeOf(whole, elsewhere))).toMatchObject({
    messages: [{ id: '1' }, { id: '3' }, { id: '4' }],
    dropped: { until: 2, count: 1 },
  })
})

it('merges the undo records of two windows that removed messages at the same time', () => {
  const stored = conversation(part('first'), part('used', true))
  const other = conversation(part('second'), part('used'))
  const joined = withChange(stored, changeOf(undefined, other))
  expect(joined?.withdrawnParts?.filter(({ isBack }) => !isBack).map(({ id }) => id)).toEqual([
    'first',
    'second',
  ])
})
