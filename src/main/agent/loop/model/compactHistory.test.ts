import { expect, it } from 'vitest'
import { repairMessages } from '../../../models/request/repairMessages'
import { textOf } from '../../../models/request/messageContent'
import type { LLMMessage } from '../../../models/request/types'
import { tokensOf } from '../../../models/request/usage'
import { compactHistory, type ReadFile } from './compactHistory'

const rules: LLMMessage = { role: 'system', content: '规则' }
const said = (text: string): LLMMessage => ({ role: 'user', content: `${text}\n\n资料`, said: text })

/** The messages of a round that reads one file and writes another. */
function round(at: number, length = 1500): LLMMessage[] {
  const call = (id: string, name: string) => ({
    id,
    type: 'function' as const,
    function: { name, arguments: `{"path":"${id}.ts"}` },
  })
  return [
    {
      role: 'assistant',
      content: `第 ${at} 步`,
      tool_calls: [call(`r${at}`, 'file-read'), call(`w${at}`, 'file-write')],
    },
    { role: 'tool', tool_call_id: `r${at}`, content: '码'.repeat(length) },
    { role: 'tool', tool_call_id: `w${at}`, content: '{"success": true}', changed: [`/w/w${at}.ts`] },
    { role: 'user', content: '请停止重写该文件' },
  ]
}

const sizeOf = (messages: LLMMessage[]) => messages.reduce((sum, message) => sum + tokensOf(message), 0)
const filesUntil = (at: number): ReadFile[] =>
  Array.from({ length: at + 1 }, (_, each) => ({
    path: `/w/w${each}.ts`,
    content: `const a${each} = 1\n`.repeat(20),
  }))

it.each([18_000, 96_000])(
  'with %i tokens the user’s requests of 60 rounds are kept, and each compaction frees space for many rounds',
  (room) => {
    const wishes = [
      '做一个借书网站，不用任何框架',
      '端口用 4123',
      '每人最多借 3 本',
      '日志写到 log.txt',
      '标题用绿色',
    ]
    let messages = [rules]
    const compactions: number[] = []
    for (let at = 0; at < 60; at++) {
      if (at % 12 === 0) messages = [...messages, said(wishes[at / 12]!)]
      if (sizeOf(messages) > room * 0.8) {
        const facts = ['【当前需求 2/3】借书页', '可以写入的目录：/w']
        messages = compactHistory({ messages, room, facts, files: filesUntil(at) })!
        compactions.push(at)
        expect(sizeOf(messages)).toBeLessThan(room * 0.4)
        const text = messages.map(textOf).join('\n')
        for (const wish of wishes.slice(0, at / 12 + 1)) expect(text).toContain(wish)
        expect(text).toContain('【当前需求 2/3】')
        expect(text).toContain(`第 ${at - 6} 步（改动：/w/w${at - 6}.ts）`)
        expect(text).toContain(`const a${at - 6} = 1`)
        expect(text.match(/请停止重写/g)?.length).toBeLessThan(5)
      }
      expect(repairMessages(messages)).toEqual(messages)
      messages = [...messages, ...round(at, room / 30)]
    }
    expect(compactions.length).toBeGreaterThan(1)
    for (const [at, next] of compactions.slice(1).entries())
      expect(next - compactions[at]!).toBeGreaterThan(8)
  },
)

it('images of the user are kept as paths', () => {
  const shown = { ...said('照这张图做'), images: [{ path: '/w/图.png', mtimeMs: 1 }] }
  const shorter = compactHistory({
    messages: [rules, shown, ...round(1), ...round(2)],
    room: 9000,
    facts: [],
    files: [],
  })!
  expect(textOf(shorter[1]!)).toContain('（附图：/w/图.png）照这张图做')
})

it('only the beginning of a long pasted text is kept, and a short conversation isn’t compacted again', () => {
  const messages = [rules, said(`改成这样：${'长'.repeat(50_000)}`), ...round(1), ...round(2)]
  const parts = { room: 30_000, facts: [], files: [] }
  const shorter = compactHistory({ messages, ...parts })!
  expect(textOf(shorter[1]!)).toMatch(/改成这样：长+…（后面省略）/)
  expect(sizeOf(shorter)).toBeLessThan(10_000)
  expect(compactHistory({ messages: shorter, ...parts })).toBeUndefined()
})
