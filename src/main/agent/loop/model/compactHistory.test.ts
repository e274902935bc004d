import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { estimateTokens } from '../../../../shared/models/estimateTokens'
import { repairMessages } from '../../../models/request/repairMessages'
import { textOf } from '../../../models/request/messageContent'
import type { LLMMessage } from '../../../models/request/types'
import { tokensOf } from '../../../models/request/usage'
import { ConversationRecord } from '../../task/turn/ConversationRecord'
import { compactHistory, splitHistory } from './compactHistory'

const rules: LLMMessage = { role: 'system', content: '规则' }
const said = (text: string): LLMMessage => ({ role: 'user', content: `${text}\n\n资料`, said: text })
const answer = (content: string): LLMMessage => ({ role: 'assistant', content })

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

function compact(
  messages: LLMMessage[],
  room: number,
  more: Partial<Parameters<typeof compactHistory>[0]> = {},
): LLMMessage[] {
  const parts = splitHistory(messages, room)
  const defaults = { room, workspacePath: '/w', instructions: [], facts: [], files: [], notes: '' }
  return [rules, compactHistory({ ...parts, ...defaults, ...more }), ...parts.recent]
}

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
        const files = [{ path: '/w/a.ts', content: 'const a = 1' }]
        messages = compact(messages, room, { facts: ['【当前需求 2/3】借书页'], files })
        compactions.push(at)
        expect(sizeOf(messages)).toBeLessThan(room * 0.4)
        const text = messages.map(textOf).join('\n')
        for (const wish of wishes.slice(0, at / 12 + 1)) expect(text).toContain(wish)
        expect(text).toContain('【当前需求 2/3】')
        expect(text).toContain('const a = 1')
        expect(text).toContain(`第 ${at - 6} 步`)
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

it('a finished turn keeps its answer, an interrupted one its steps, and both what became of their changes', () => {
  const image = { ...said('照这张图做'), images: [{ path: '/w/图.png', mtimeMs: 1 }] }
  const next = { ...said('换成蓝色'), news: '用户撤销了改动' }
  const once = compact([rules, image, ...round(1), answer('做好了'), next, ...round(2), ...round(3)], 9000)
  const twice = compact([...once, said('谢谢'), ...round(4), ...round(5)], 9000)
  const text = textOf(twice[1]!)
  expect(text).toContain('【用户】（附图：/w/图.png）\n照这张图做\n【你】做好了\n（改动：w1.ts）')
  expect(text).toContain(
    '【用户】（用户撤销了改动）\n换成蓝色\n【你】第 2 步\n第 3 步\n（改动：w2.ts、w3.ts）',
  )
})

it('what the user has typed instead of approving a step is kept like their messages', () => {
  const [call, result, ...rest] = round(1)
  const refused = { ...result!, content: '用户希望调整："价格写 12 元"', said: '价格写 12 元' }
  const text = textOf(compact([rules, said('做价目表'), call!, refused, ...rest, ...round(2)], 3000)[1]!)
  expect(text).toContain('【用户】做价目表\n【你】第 1 步\n\n【用户】价格写 12 元')
})

it('the end of a text that is too long can be read in the record', () => {
  const lines = Array.from({ length: 5000 }, (_, at) => `第 ${at} 行`)
  const messages = [rules, said(lines.join('\n')), ...round(1), ...round(2)]
  const { older } = splitHistory(messages, 30_000)
  const record = new ConversationRecord(mkdtempSync(join(tmpdir(), 'record-')), 't')
  record.add(older)
  const text = textOf(compact(messages, 30_000, { record })[1]!)
  const [, end, path, line] = /(.*)…（太长，后面省略，从 (.+) 的第 (\d+) 行接着读）/.exec(text)!
  const rest = readFileSync(path!, 'utf8')
    .split('\n')
    .slice(Number(line) - 1)
  expect(rest[0]).toMatch(new RegExp(`^${end}`))
  expect(rest).toContain('第 4999 行')
  expect(estimateTokens(text)).toBeLessThan(12_000)
})

it('in a long conversation, the user’s words outlast the results, and the first ones all others', () => {
  const turns = (count: number) =>
    Array.from({ length: count }, (_, at) => [
      said(`愿望${at}：${'做得好看一点'.repeat(15)}`),
      answer(`结果${at}：${'改了样式'.repeat(20)}`),
    ]).flat()
  const record = { folder: '/record', files: () => [] } as unknown as ConversationRecord
  const textFor = (count: number) =>
    textOf(compact([rules, said('金额一律按分存'), answer('好'), ...turns(count)], 24_000, { record })[1]!)
  const text = textFor(120)
  for (const kept of ['金额一律按分存', '愿望0：', '愿望90：', '结果90：']) expect(text).toContain(kept)
  expect(text).not.toContain('结果0：')
  const longer = textFor(600)
  expect(longer).toContain('金额一律按分存')
  expect(longer).toMatch(/接下来的 \d+ 段只在记录里/)
  expect(estimateTokens(longer)).toBeLessThan(14_000)
})

it('the user’s instructions are kept whole, and of the facts those that fit', () => {
  const instructions = ['你是店员。'.repeat(300), '叫我阿梅']
  const facts = ['目录'.repeat(2000), '可以写入的目录：/w']
  const text = textOf(
    compact([rules, said('查一查'), ...round(1), ...round(2)], 9000, { instructions, facts })[1]!,
  )
  for (const kept of [...instructions, facts[1]]) expect(text).toContain(kept)
  expect(text).not.toContain(facts[0])
})

it('where room is short, old steps are dropped, but not the model’s notes', () => {
  const rounds = Array.from({ length: 120 }, (_, at) => round(at, 10)).flat()
  const once = compact([rules, said('查一查'), ...rounds], 600, { notes: '押金 3 个月' })
  expect(textOf(once[1]!)).toMatch(/押金 3 个月/)
  expect(textOf(once[1]!)).not.toContain('第 3 步')
  const twice = compact([...once, ...round(121, 10), ...round(122, 10)], 600)
  expect(textOf(twice[1]!)).toMatch(/查一查[^]*第 121 步[^]*押金 3 个月/)
})

it('a summary that an earlier version of the program has stored is continued', () => {
  const stored = {
    role: 'user' as const,
    content: '摘要',
    summary: { said: ['端口用 4123'], done: ['搭好了'] },
  }
  const more = [...round(1), answer('改好了'), said('谢谢'), ...round(2), ...round(3)]
  const text = textOf(compact([rules, stored, ...more], 9000)[1]!)
  expect(text).toMatch(/【用户】端口用 4123\n【你】搭好了\n\n【你】改好了[^]*【用户】谢谢/)
})
