/*
 * Checks that text before a lone closing tag becomes thinking, even after a closed code block.
 */
import { expect, it } from 'vitest'
import { splitUnopenedThinking } from './splitUnopenedThinking'

it.each([
  ['用户想知道店名。\n</think>\n\n可以叫茶馆。', '可以叫茶馆。'],
  ['想想：\n```\na\n```\n</think>\n好', '好'],
  ['想。\n</think>', ''],
])('takes the text before a closing tag for thinking: %j', (answer, text) => {
  expect(splitUnopenedThinking(answer).text).toBe(text)
})

// The tag stands within a sentence, inside a code block, or after an opening tag.
it.each(['模型以 </think> 结束思考。', '例如：\n```\n想\n</think>\n答\n```', '<think>\n想\n</think>\n答'])(
  'leaves a quoted tag as it is: %j',
  (answer) => {
    expect(splitUnopenedThinking(answer)).toEqual({ thinking: '', text: answer })
  },
)
