/*
 * Feeds answers to `mergeEffectiveToolCalls` that hold calls as text, as regular calls or as both,
 * and checks which calls come back and how much text stays. `read` fills in a plain answer and
 * offers two tools, while `called` and `shown` build the earlier conversation that decides whether
 * a written call counts. The tables cover calls that are taken out of the text, calls that stay in
 * it, and calls in markup that are hidden without being run.
 */
import { expect, it } from 'vitest'
import type { ChatResult, LLMMessage, ToolCall } from '../../../models/request/types'
import { mergeEffectiveToolCalls } from './mergeEffectiveToolCalls'

const callOf = (id: string, name: string, args = '{}'): ToolCall => ({
  id,
  type: 'function',
  function: { name, arguments: args },
})
const list = callOf('1', 'file-list')
/**
 * The escaped quotes and line break inside `note` must not end the call early. Cutting off the
 * last two characters removes both closing braces, which gives the incomplete call.
 */
const written = '好的\n{"name": "file_read", "arguments": {"path": "a", "note": "说 \\"好\\"\\n"}}'
const fenced = '好的\n```json\n{"tool_calls": [{"function": {"name": "file-read", "arguments": {}}}]}\n```'
const unknown = '例如：\n{"name": "get_weather", "arguments": {"city": "北京"}}'

function read(content: string, given: Partial<ChatResult> = {}, conversation: LLMMessage[] = []) {
  const answer = { content, toolCalls: [], modelName: '', finishReason: '', ...given }
  const { text, calls, hasBrokenCall } = mergeEffectiveToolCalls(answer, conversation, [
    'file-read',
    'file-list',
  ])
  return { text, names: calls.map((call) => call.function.name), hasBrokenCall }
}
/**
 * Without `isWritten` the call counts as a regular one, and later calls in text are then no longer
 * run.
 */
const called = (call: ToolCall): LLMMessage[] => [{ role: 'assistant', content: '', tool_calls: [call] }]
/**
 * `JSON.stringify` escapes quotes and line breaks, so a quotation is found only if escapes are
 * ignored in the comparison.
 */
const shown = (text: string): LLMMessage[] => [{ role: 'tool', content: JSON.stringify({ content: text }) }]

it.each<[string, ReturnType<typeof read>, string[]]>([
  ['a call in the text', read(written), ['file-read']],
  ['a second call in the text', read(written, {}, called({ ...list, isWritten: true })), ['file-read']],
  ['an incomplete call', read(written.slice(0, -2)), []],
  [
    'a fenced call from a model that gets its tools in the prompt',
    read(fenced, { hasToolsInText: true }),
    ['file-read'],
  ],
])('%s is removed from the answer', (_case, answer, names) => {
  expect(answer).toEqual({ text: '好的', names, hasBrokenCall: names.length === 0 })
})

it.each<[string, string, Partial<ChatResult>, LLMMessage[]]>([
  ['of a tool that was not offered', unknown, {}, []],
  ['of such a tool that is incomplete', unknown.slice(0, -2), {}, []],
  ['from a model that has made regular calls before', written, {}, called(list)],
  ['that is quoted from a file', written, {}, shown(`# 用法\n${written}\n`)],
  ['that is fenced, from a model with regular tool calls', fenced, {}, []],
  [
    'that is not fenced, from a model that gets its tools in the prompt',
    written,
    { hasToolsInText: true },
    [],
  ],
])('a call %s is treated as text', (_case, text, given, conversation) => {
  expect(read(text, given, conversation)).toEqual({ text, names: [], hasBrokenCall: false })
})

it.each([
  ['after a regular call', {}, called(list), []],
  ['beside one', { toolCalls: [list] }, [], ['file-list']],
])('a call in markup %s is hidden and not run', (_case, given, conversation, names) => {
  const text = '好的\n<invoke name="file-read"><parameter name="path">a</parameter></invoke>'
  const answer = { content: text, toolCalls: [], modelName: '', finishReason: '', ...given }
  const { calls, ...found } = mergeEffectiveToolCalls(answer, conversation, ['file-read', 'file-list'])
  expect(found).toEqual({ text: '好的', hasBrokenCall: false, hasUnrunCalls: true })
  expect(calls.map((call) => call.function.name)).toEqual(names)
  // Once a tool result has shown the same markup, it is a quotation and stays in the text,
  // although a regular call was made.
  expect(read(text, given, [...conversation, ...shown(text)]).text).toBe(text)
})

it('uses regular calls beside a text, without direct repetitions', () => {
  const other = callOf('3', 'file-read', '{"path":"a"}')
  // The second call differs from the first only in its id and is dropped. The last one equals the
  // first too, but stays because `other` stands between them.
  const { text, names } = read(written, { toolCalls: [list, { ...list, id: '2' }, other, list] })
  expect(names).toEqual(['file-list', 'file-read', 'file-list'])
  expect(text).toBe(written)
})
