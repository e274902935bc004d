import { expect, it } from 'vitest'
import type { ToolCall } from '../../../models/request/types'
import { mergeEffectiveToolCalls } from './mergeEffectiveToolCalls'

const fence = (value: object) => `好的\n\`\`\`json\n${JSON.stringify(value)}\n\`\`\``
const native: ToolCall = { id: '1', type: 'function', function: { name: 'file-list', arguments: '{}' } }
const other: ToolCall = { ...native, id: '3', function: { name: 'file-read', arguments: '{"path":"a"}' } }

it.each<[string, string, ToolCall[], string[]]>([
  ['a call in the text', fence({ name: 'file_read', arguments: { path: 'a' } }), [], ['file-read']],
  ['other JSON with a name', fence({ name: 'my-app', args: { port: 1 } }), [], []],
  ['a marked call of an unknown tool', '<function=make_file>\n{"path":"a"}\n</function>', [], ['make_file']],
  [
    'a call that stutters',
    '',
    [native, { ...native, id: '2' }, other, native],
    ['file-list', 'file-read', 'file-list'],
  ],
  ['a call quoted beside a real one', fence({ name: 'file-read', arguments: {} }), [native], ['file-list']],
])('%s', (_case, text, nativeCalls, expected) => {
  const calls = mergeEffectiveToolCalls(text, nativeCalls, ['file-read', 'file-list'])
  expect(calls.map((call) => call.function.name)).toEqual(expected)
})
