/*
 * Checks that a text parsed in growing pieces gives the same content as the complete text parsed
 * at once. One `GrowingText` receives ever longer beginnings and finally the whole text, since it
 * keeps state between calls. `shown` and `atOnce` bring both results into a comparable form that
 * ignores how long blocks were divided.
 */
import { readFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { GrowingText, type Block, type ReadToken } from './GrowingText'
import { lexMarkdown } from './lexMarkdown'

/**
 * The underlined headings and the list item that continues after a blank line are blocks that
 * later lines still change.
 */
const answer = `标题
===

第一段，**很重要**。
还在第一段。

- 一
- 二

  属于二
- 三

1. 甲
2. 乙

\`\`\`ts
const a = 1

// 空行也在代码里
\`\`\`

| 列 | 列 |
|---|---|
| 1 | 2 |

> 引用

结尾
---

最后一句。`

/**
 * The table, the code and the list each exceed 1000 characters, the length beyond which an open
 * block is split.
 */
const long = [
  'rows',
  '| 序号 | 名称 |\n|---|---|',
  ...Array.from({ length: 300 }, (_, at) => `| ${at} | 商品 ${at} |`),
  '\n```ts',
  ...Array.from({ length: 300 }, (_, at) => `const value${at} = ${at}`),
  '```\n',
  ...Array.from({ length: 300 }, (_, at) => `${at + 1}. 第 ${at} 项\n   - 细节`),
  '\n完。',
].join('\n')

/** Returns the visible content, regardless of the parts in which it was parsed. */
const shown = (blocks: Block[]) =>
  blocks.map((parts) => ({ type: parts[0]?.type, content: parts.flatMap(contentOf) }))

/**
 * Returns rows, items or lines instead of one string, so that the parts of a divided block can
 * simply be joined.
 */
function contentOf(token: ReadToken): unknown[] {
  if (token.type === 'table') return token.rows.map((row) => row.map(({ text }) => text))
  if (token.type === 'list') return token.items.map(({ text }) => text)
  return 'text' in token ? token.text.split('\n') : []
}

/**
 * Leaves out spaces and definitions, which `GrowingText` doesn't return either.
 */
const atOnce = (text: string) =>
  shown(lexMarkdown(text).flatMap((token) => (/^(?:space|def)$/.test(token.type) ? [] : [[token]])))

it.each([
  ['with all kinds of blocks', answer, [1, 3, 7, 40]],
  ['with long blocks', long, [97, 1500]],
])('parses a growing text %s like the complete text', (_, whole, lengths) => {
  for (const length of lengths) {
    const growing = new GrowingText()
    for (let end = length; end < whole.length; end += length) growing.blocksOf(whole.slice(0, end), true)
    // The last call passes `false`, because open marks at the end are completed only while a text
    // grows.
    expect(shown(growing.blocksOf(whole, false))).toEqual(atOnce(whole))
  }
})

it.each(['docx', 'exceljs', 'markdown-it', 'marked', 'undici', 'ws', 'zod', 'zustand'])(
  'parses the README of %s the same in pieces of any length',
  (name) => {
    const whole = readFileSync(`node_modules/${name}/README.md`, 'utf8')
    const growing = new GrowingText()
    // Seeds a simple random sequence with the text's length, so the steps of 0 to 399 characters
    // vary but are the same in each run.
    let seed = whole.length
    for (let end = 1; end < whole.length; end += (seed = (seed * 48271) % 2147483647) % 400) {
      growing.blocksOf(whole.slice(0, end), true)
    }
    expect(shown(growing.blocksOf(whole, false))).toEqual(atOnce(whole))
  },
)

// Each row expects the code's text and `isOpen`. Two backticks at the end may be the start of a
// fence, so they aren't part of the text. Complete code has no `isOpen` at all.
it.each([
  ['```sh\na', ['a', true]],
  ['1. 先\n   ```sh\n   a\n   ``', ['a', true]],
  ['- > 先\n  > ```sh\n  > a\n  > ```', ['a', undefined]],
  ['- > 先\n  > ```sh\n  > a', ['a', true]],
])('detects whether the code at the end is complete: %j', (text, wanted) => {
  // Descends through the last list item or quote to the innermost block at the end.
  const inside = (tokens: ReadToken[]): ReadToken | undefined => {
    const last = tokens.at(-1)
    if (last?.type === 'list') return inside(last.items.at(-1)!.tokens as ReadToken[])
    return last?.type === 'blockquote' ? inside(last.tokens as ReadToken[]) : last
  }
  const code = inside(new GrowingText().blocksOf(text, true).at(-1)!)
  expect([code && 'text' in code && code.text, code?.isOpen]).toEqual(wanted)
})

it('parses another text from its start', () => {
  const growing = new GrowingText()
  growing.blocksOf(answer, true)
  // This text doesn't begin with the settled part of `answer`, so nothing of the earlier state may
  // remain.
  expect(shown(growing.blocksOf('甲\n\n乙', true))).toEqual(atOnce('甲\n\n乙'))
})
