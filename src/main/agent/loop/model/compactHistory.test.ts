import { expect, it } from 'vitest'
import { repairMessages } from '../../../models/request/repairMessages'
import { textOf } from '../../../models/request/messageContent'
import type { LLMMessage } from '../../../models/request/types'
import { tokensOf } from '../../../models/request/usage'
import { compactHistory } from './compactHistory'

const start: LLMMessage[] = [
  { role: 'system', content: '规则' },
  { role: 'user', content: '把 src/App.vue 改成蓝色' },
]

/** A round in which two files are read, of `length` characters each. */
function round(at: number, length: number): LLMMessage[] {
  const call = (id: string) => ({
    id,
    type: 'function' as const,
    function: { name: 'file-read', arguments: `{"path":"${id}.ts"}` },
  })
  return [
    { role: 'assistant', content: `第 ${at} 轮`, tool_calls: [call(`${at}a`), call(`${at}b`)] },
    { role: 'tool', tool_call_id: `${at}a`, content: `${at}`.padEnd(length, '码') },
    { role: 'tool', tool_call_id: `${at}b`, content: `${at}`.padEnd(length, 'x') },
  ]
}

const sizeOf = (messages: LLMMessage[]) => messages.reduce((sum, message) => sum + tokensOf(message), 0)
const rounds = (count: number, length = 100) =>
  Array.from({ length: count }, (_, at) => round(at, length)).flat()
const system = (messages: LLMMessage[], title: string) =>
  textOf(messages.find((message) => textOf(message).startsWith(title)) ?? { role: 'system', content: '' })

it.each([
  ['of unknown length, which is shortened by the number of messages', undefined, 24],
  ['of 128,000 tokens', 124_000, undefined],
  ['of 16,000 tokens', 14_000, undefined],
])('80 rounds with a model %s: the request stays bounded, and every call has its answer', (_, room, most) => {
  const readFiles = Array.from({ length: 160 }, (_, at) => ({ path: `${at}.ts`, content: 'x'.repeat(4000) }))
  let messages = start
  const sizes: number[] = []
  for (let at = 0; at < 80; at++) {
    const isFull = most ? messages.length > most : sizeOf(messages) > (room ?? 0) * 0.75
    if (isFull) {
      const before = messages
      messages = compactHistory({ messages, readFiles: readFiles.slice(0, 40 + at), room }).compressed
      sizes.push(sizeOf(messages))
      if (room) expect(sizeOf(messages)).toBeLessThan(sizeOf(before))
    }
    expect(repairMessages(messages)).toEqual(messages)
    messages = [...messages, ...round(at, 2000)]
  }
  expect(sizes.length).toBeGreaterThan(2)
  expect(Math.max(...sizes.slice(2))).toBeLessThanOrEqual((sizes[1] ?? 0) * 1.02)
  if (room) expect(Math.max(...sizes)).toBeLessThan(room * 0.6)
  expect(messages.slice(0, 2)).toEqual(start)
  expect(messages.filter((message) => textOf(message).startsWith('[上下文压缩]'))).toHaveLength(1)
})

it('the summary of the summary still tells of the beginning, and counts all', () => {
  const first = compactHistory({ messages: [...start, ...rounds(8)] }).compressed
  const second = compactHistory({ messages: [...first, ...rounds(6)] }).compressed
  const summary = system(second, '[上下文压缩]')
  expect(summary).toContain('以下为 30 条历史对话的自动摘要')
  expect(summary).toContain('AI回复: 第 0 轮 [file-read {"path":"0a.ts"}]')
})

it('a short conversation stays as it is', () => {
  const messages = [...start, ...rounds(4), { role: 'user' as const, content: '继续' }, ...start.slice(1)]
  expect(messages).toHaveLength(16)
  expect(compactHistory({ messages })).toEqual({ compressed: messages, compacted: false })
  expect(compactHistory({ messages: [...messages, ...start.slice(1)] }).compacted).toBe(true)
})

const file = (path: string, length: number) => ({ path, content: path.padEnd(length, 'x') })
const titles = (text: string) => text.match(/^--- .+ ?---$/gm)

it.each([
  ['no more than fits', [file('a.ts', 60_000), file('b.ts', 60_000)], {}, 'b.ts', 10],
  [
    'one that was changed first',
    [file('a.ts', 60_000), file('b.ts', 60_000)],
    { changedPaths: ['A.ts'] },
    'a.ts',
    10,
  ],
  [
    'then one that the goal names',
    [file('a.ts', 60_000), file('b.ts', 60_000)],
    { wanted: '修改 a.ts' },
    'a.ts',
    10,
  ],
  ['a long one whole', [file('a.ts', 150_000)], {}, 'a.ts', 25],
  ['an endless one in part', [file('a.ts', 900_000)], {}, 'a.ts', 34],
])('of the files it keeps %s', (_, readFiles, interests, path, pieces) => {
  const { compressed } = compactHistory({ messages: [...start, ...rounds(8)], readFiles, ...interests })
  const contents = titles(system(compressed, '[已读文件内容'))
  expect(contents).toHaveLength(pieces)
  expect(contents?.at(-1)).toBe(
    `--- ${path} （完整代码第 ${pieces}/${pieces} 片，请拼接所有分片得到完整文件）---`,
  )
  const isWhole = pieces !== 34
  expect(system(compressed, '[已读文件快照')).toMatch(isWhole ? new RegExp(`[✏📖].*${path}`) : /内容未保留/)
})
