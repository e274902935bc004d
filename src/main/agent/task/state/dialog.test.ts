import { expect, test } from 'vitest'
import type { LLMMessage } from '../../../models/request/types'
import { goOnWriting, howDoesItEnd } from '../../prompts/closingMessages'
import { extractFinalContent } from './dialog'

const said = (content: string, more: Partial<LLMMessage> = {}): LLMMessage => ({
  ...{ role: 'assistant', content },
  ...more,
})
const told = (content: string): LLMMessage => ({ role: 'user', content })

test.each<[string, LLMMessage[], string]>([
  ['the last that says something', [said('好'), { role: 'tool', content: '1' }, said(' ')], '好'],
  [
    'whole, though its length has cut it',
    [said('先前'), told('写'), said('一二'), told(goOnWriting), said('三')],
    '一二三',
  ],
  [
    'the one before the question how the turn ends',
    [said('好'), told(howDoesItEnd), said('YES', { isAside: true })],
    '好',
  ],
  ['none', [told('写')], '任务执行完成'],
])('the answer of a turn is %s', (_case, messages, answer) => {
  expect(extractFinalContent({ messages, finalResult: '' })).toBe(answer)
})
