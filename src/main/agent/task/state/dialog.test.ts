/*
 * Checks which messages `lastAnswer` takes as the model's answer, including one given in two
 * parts.
 */
import { expect, test } from 'vitest'
import type { LLMMessage } from '../../../models/request/types'
import { continueAnswer, askHowTurnEnds } from '../../prompts/closingMessages'
import { lastAnswer } from './dialog'

const said = (content: string, more: Partial<LLMMessage> = {}): LLMMessage => ({
  ...{ role: 'assistant', content },
  ...more,
})
const userMessage = (content: string): LLMMessage => ({ role: 'user', content })

// In the second case the search starts at '三' (index 4), steps back over the request to continue
// to '一二' (index 2), and stops there because '写' is an ordinary message.
test.each<[string, LLMMessage[], string]>([
  ['the last non-empty one', [said('好'), { role: 'tool', content: '1' }, said(' ')], '好'],
  [
    'joined if the length limit has cut it',
    [said('先前'), userMessage('写'), said('一二'), userMessage(continueAnswer), said('三')],
    '一二三',
  ],
  [
    'the one before the question how the turn ends',
    [said('好'), userMessage(askHowTurnEnds), said('YES', { isAside: true })],
    '好',
  ],
  ['none', [userMessage('写')], ''],
])('the answer of a turn is %s', (_case, messages, answer) => {
  expect(lastAnswer(messages)).toBe(answer)
})
