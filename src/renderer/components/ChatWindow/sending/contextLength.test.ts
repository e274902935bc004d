/*
 * Checks how a conversation is fitted into a model's context length and how large its next request
 * is estimated to be.
 */
import { expect, it } from 'vitest'
import type { ChatMessage } from '../../../../shared/conversation'
import { lastMessagesWithin, nextRequestTokens } from './contextLength'

/**
 * These texts count as 1, 2 and 3 tokens. With a limit of 5, the last two just fit, and the first
 * would make it 6.
 */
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

// Files may take 60 of the 100 tokens, so 60 of the 900 characters stay and 840 are reported as
// left out.
it('cuts a long attached text instead of sending more than the model can read', () => {
  const files = [{ id: 'f', name: '日志.txt', type: 'text' as const, size: 900, content: '错'.repeat(900) }]
  const [asked, , last] = lastMessagesWithin(100, [{ ...said[0]!, files }, said[1]!, said[2]!])
  expect(asked?.files?.[0]?.content).toBe(`${'错'.repeat(60)}\n（后面还有 840 字，这里没有附上）`)
  expect(last).toBe(said[2])
})

it.each([
  ['the request and answer that the service has counted, and what was said since', 900, 40, 45],
  ['messages that are not loaded, if nothing was counted', 900, 0, 12],
  ['no more than the model can read', 30, 40, 30],
])('the next request takes %s', (_, length, prompt, expected) => {
  // A counted prompt of 40 gives 40 + 2 + 3 = 45, or 30 at the lower limit. A prompt of 0 is
  // marked as estimated and ignored, so the 6 loaded tokens are doubled for the 3 messages that
  // aren't loaded.
  const tokenUsage = { prompt, completion: 2, total: prompt + 2, estimated: prompt === 0 }
  const messages = [said[0]!, { ...said[1]!, tokenUsage }, said[2]!]
  expect(nextRequestTokens({ messages, earlier: 3 }, length, () => undefined)).toBe(expected)
})
