import { expect, it } from 'vitest'
import { stripToolCallJson } from './stripToolCallJson'

const call = '{"tool": "file-edit", "parameters": {"edits": [{"old": "}}", "new": "{"}], "path": "a.ts"}}'
const openApi = '```json\n{"get": {"parameters": [], "function": "x"}}\n```'
const schema = '```json\n{\n  "name": "get_weather",\n\n\n  "parameters": {"type": "object"}\n}\n```'

it.each([
  ['a block of calls alone', `\`\`\`json\n{"tool_calls": [${call}]}\n\`\`\``, ''],
  ['text around a block', `先看\n\n\`\`\`\n${call}\n\`\`\`\n\n再说`, '先看\n\n再说'],
  ['text around an envelope', `先看\n\n{"tool_calls": [${call}, ${call}]}\n\n再说`, '先看\n\n再说'],
  ['calls with nested braces', `先 ${call} 后 ${call}`, '先  后'],
  ['other orders of keys', '```json\n[{"id": "1", "function": {"arguments": "{}", "name": "a"}}]\n```', ''],
  ['a block whose end has not come', '好\n```json\n{"tool_calls": [{"na', '好'],
  ['empty blocks', '好\n```json\n```\n', '好'],
  ['descriptions of interfaces stay', `${openApi}\n和\n${schema}`, `${openApi}\n和\n${schema}`],
  [
    'neighbours and what is said between them stay',
    '```js\na\n\n\n\n  b\n```\n```py\nc\n```\n其中 "parameters": 很重要\n```\nd\n```',
    '```js\na\n\n\n\n  b\n```\n```py\nc\n```\n其中 "parameters": 很重要\n```\nd\n```',
  ],
  ['gaps close, lists keep their places', '\n\n- a\n \n\t\n\n  - b\n', '- a\n\n  - b'],
  ['nothing', '', ''],
])('%s', (_name, text, shown) => {
  expect(stripToolCallJson(text)).toBe(shown)
})
