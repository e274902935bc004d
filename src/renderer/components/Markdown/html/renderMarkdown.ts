/*
 * Turns markdown into an HTML string by walking its tokens. `renderMarkdown` answers from the
 * cache if it can; otherwise it unwraps and lexes the text and passes the tokens to `blocksOf`.
 * `blockOf` handles blocks and `partOf` inline parts, and both recurse into nested tokens. Token
 * types without a case of their own fall back to their raw text, which is how remaining HTML
 * elements end up escaped and visible. A new case that outputs source text must escape it too.
 */
import type { Token, Tokens } from 'marked'
import { lexLine, lexMarkdown, type MarkdownToken } from '../reading/lexMarkdown'
import { isSafeAddress } from '../reading/isSafeAddress'
import { escapeHtml } from './escapeHtml'
import { cachedRender, keepRender } from './renderCache'
import { changeOutsideCode, stripShebangLines } from './stripShebangLines'

/**
 * Returns simple HTML for reasoning, steps and snippets: numbered lists have bullets, and there are only
 * three heading levels. With `isSimple`, for growing texts, tables stay as they are written.
 */
export function renderMarkdown(text: string, isSimple = false): string {
  const shown = stripShebangLines(text)
  if (!shown) return ''
  const known = cachedRender(shown, isSimple)
  // An empty string is a valid result, for example for a text that holds only a link definition,
  // so the check is for `undefined`.
  if (known !== undefined) return known
  const html = blocksOf(lexMarkdown(changeOutsideCode(shown, withoutWrappers)), isSimple)
  keepRender(shown, isSimple, html)
  return html
}

/** Removes HTML elements that only wrap whole lines. */
function withoutWrappers(text: string): string {
  // Matches only opening tags without attributes at the start of a line, with a closing tag at the
  // end of a line.
  const wrapper = /^<(?:p|div|span|section|article)>\s*([^]*?)\s*<\/(?:p|div|span|section|article)>[ \t]*$/gm
  // The second pass unwraps one more level: `<div><p>甲</p></div>` becomes `<p>甲</p>`, then `甲`.
  return text.includes('</') ? text.replace(wrapper, '$1').replace(wrapper, '$1') : text
}

const blocksOf = (tokens: Token[], isSimple: boolean): string =>
  (tokens as MarkdownToken[]).map((token) => blockOf(token, isSimple)).join('\n')

function blockOf(token: MarkdownToken, isSimple: boolean): string {
  switch (token.type) {
    case 'heading': {
      // Deeper headings keep their marks: `#### 四` becomes `<p>#### 四</p>`.
      if (token.depth > 3) return linesOf(token.raw)
      return `<h${token.depth}>${partsOf(token.tokens)}</h${token.depth}>`
    }
    case 'blockquote':
      return `<blockquote>${quoteOf(token, isSimple)}</blockquote>`
    case 'list':
      return listOf(token, isSimple)
    case 'table':
      return isSimple ? linesOf(token.raw) : tableOf(token)
    case 'code':
      return `<pre class="code-block-pre"><code class="code-block-body">${escapeHtml(token.text)}</code></pre>`
    case 'formula':
      return `<p><code>${escapeHtml(token.text)}</code></p>`
    case 'hr':
      return '<hr>'
    case 'space':
    case 'def':
      // The empty entry still takes part in the join, which is why separated paragraphs have a
      // blank line between them.
      return ''
    case 'text':
      // Items of a tight list hold such tokens, so their content gets no paragraph of its own.
      return token.tokens ? partsOf(token.tokens) : escapeHtml(token.text)
    default:
      // Paragraphs arrive here and are lexed again line by line, as their own tokens would span
      // the line breaks.
      return linesOf(token.raw)
  }
}

/** Renders each line as a paragraph, because reasoning texts use single line breaks on purpose. */
const linesOf = (text: string): string =>
  text
    .split('\n')
    .filter((line) => line.trim())
    .map((line) => `<p>${partsOf(lexLine(line.trim()))}</p>`)
    .join('\n')

/**
 * Lines of a quoted paragraph are joined by `<br>` instead of becoming paragraphs. Other blocks in
 * the quote are rendered as usual.
 */
const quoteOf = ({ tokens }: Tokens.Blockquote, isSimple: boolean): string =>
  tokens
    .map((token) =>
      token.type === 'paragraph'
        ? (token as Tokens.Paragraph).text
            .split('\n')
            .map((line) => partsOf(lexLine(line)))
            .join('<br>')
        : blockOf(token as MarkdownToken, isSimple),
    )
    .join('\n')

function listOf({ items }: Tokens.List, isSimple: boolean): string {
  const shown = items.map(({ task, checked, tokens }) => {
    // The lexer's checkbox token is left out, because the box is drawn below and would otherwise
    // appear twice.
    const content = blocksOf(
      tokens.filter(({ type }) => type !== 'checkbox'),
      isSimple,
    )
    if (!task) return `<li>${content}</li>`
    const box = `<span class="task-checkbox">${checked ? '☑' : '☐'}</span>`
    return `<li class="task-item${checked ? ' task-checked' : ''}">${box}${content}</li>`
  })
  // One task among the items is enough to give the whole list the class.
  return `<ul${items.some(({ task }) => task) ? ' class="task-list"' : ''}>${shown.join('')}</ul>`
}

function tableOf({ header, rows }: Tokens.Table): string {
  const row = (cells: Tokens.TableCell[], tag: string) =>
    `<tr>${cells.map(({ tokens }) => `<${tag}>${partsOf(tokens)}</${tag}>`).join('')}</tr>`
  const body = rows.map((cells) => row(cells, 'td')).join('')
  return `<table><thead>${row(header, 'th')}</thead><tbody>${body}</tbody></table>`
}

const partsOf = (tokens: Token[] = []): string => (tokens as MarkdownToken[]).map(partOf).join('')

function partOf(token: MarkdownToken): string {
  switch (token.type) {
    case 'strong':
    case 'em':
    case 'del':
      return `<${token.type}>${partsOf(token.tokens)}</${token.type}>`
    case 'codespan':
      return `<code>${escapeHtml(token.text)}</code>`
    case 'link':
      return linkOf(token)
    case 'image':
      // An image becomes `!` and a link with its alternative text, so nothing is loaded from its
      // address.
      return `!${linkOf({ ...token, tokens: lexLine(token.text) })}`
    case 'citation':
      return `<span class="ref-citation" data-ref-idx="${token.index}"><span class="ref-citation-text">${token.label}</span></span>`
    case 'text':
      return token.tokens ? partsOf(token.tokens) : escapeHtml(token.text)
    case 'escape':
      return escapeHtml(token.text)
    case 'br':
      return '<br>'
    default:
      return escapeHtml(token.raw)
  }
}

function linkOf({ href, tokens }: Pick<Tokens.Link, 'href' | 'tokens'>): string {
  const label = partsOf(tokens)
  return isSafeAddress(href)
    ? `<a href="${escapeHtml(href)}" target="_blank" rel="noreferrer">${label}</a>`
    : label
}
