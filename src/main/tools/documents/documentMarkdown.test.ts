/*
 * Checks that text prepared for display comes out of the Markdown lexer as it stands in the
 * document, while real headings, tables, lists and links keep their function. The tokens are
 * flattened to a string in which formatting becomes visible.
 */
import type { Token, Tokens } from 'marked'
import { expect, it } from 'vitest'
import { lexMarkdown } from '../../../renderer/components/Markdown/reading/lexMarkdown'
import { documentMarkdown } from './documentMarkdown'

/** Returns the text that is shown, with the names of elements such as emphasis and links. */
function show(tokens: Token[]): string {
  return tokens
    .map((token) => {
      if (token.type === 'br') return '\n'
      const inner = 'tokens' in token && token.tokens ? show(token.tokens) : (token as Tokens.Text).text
      return /^(?:text|escape|paragraph)$/.test(token.type) ? inner : `(${token.type} ${inner})`
    })
    .join('')
}

it.each([
  '*餐饮服务*餐费',
  '**重要** __init__ `b` ~~旧价~~',
  '甲方<全款>付清，$5 或 $6',
  String.raw`C:\_备份\*.docx`,
  '此致\n敬礼',
])('shows %j as it stands in the document', (text) => {
  // If a mark weren't escaped, "**重要**" would come out as "(strong 重要)" and the comparison would
  // fail. The line break must arrive as a `br` token.
  expect(show(lexMarkdown(documentMarkdown(text)))).toBe(text)
})

it('keeps the structure of a document, and its links', () => {
  const text = '## 明细\n\n| 项目 |\n| --- |\n| a\\|b<br>*服务*电费 |\n\n- 见 https://a.com/b_c_d*1'
  const [heading, table, list] = lexMarkdown(documentMarkdown(text)).filter(({ type }) => type !== 'space')
  expect(heading).toMatchObject({ type: 'heading', text: '明细' })
  expect(show((table as Tokens.Table).rows[0]![0]!.tokens)).toBe('a|b(html <br>)*服务*电费')
  // The URL contains _ and *, which must not get backslashes, or the link would lead elsewhere.
  expect(show((list as Tokens.List).items[0]!.tokens)).toBe('见 (link https://a.com/b_c_d*1)')
})
