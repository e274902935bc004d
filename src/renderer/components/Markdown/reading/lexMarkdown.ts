import { Marked, Tokenizer, type Lexer, type MarkedToken, type Tokens } from 'marked'
import { blockedSource, citationMark, type Citation } from './citation'
import { findFormulaBlock, formulaBlock, formulaInLine, type Formula } from './formula'
import { joinTableRows } from './joinTableRows'

export type MarkdownToken = MarkedToken | Citation | Formula

const fullWidthMark = /[，。；：！？、（）《》“”‘’【】…]/

/** Chinese has no spaces between words, so the standard rules don't recognise the end of bold text. */
const strong = {
  name: 'strong',
  level: 'inline' as const,
  tokenizer(this: { lexer: Lexer }, text: string) {
    const [raw, inner] = /^\*\*(?![\s*])((?:`[^`]*`|[^*`]|\*(?!\*))+?)(?<!\s)\*\*(?!\*)/.exec(text) ?? []
    if (!raw || !inner) return undefined
    return nested(() => ({ type: 'strong', raw, text: inner, tokens: this.lexer.inlineTokens(inner) }))
  },
}

const usual = Tokenizer.prototype

/** What is nested deeper stays plain text, because a model that repeats itself can write thousands of levels. */
export const MAX_DEPTH = 30
let depth = 0

/** Parses a part that contains others. Returns undefined, which leaves it as text, if it is nested too deeply. */
function nested<Token>(parse: () => Token): Token | undefined {
  if (depth >= MAX_DEPTH) return undefined
  depth++
  try {
    return parse()
  } finally {
    depth--
  }
}

const marked = new Marked({
  extensions: [strong, citationMark, blockedSource, formulaBlock, formulaInLine],
  tokenizer: {
    blockquote(text) {
      return nested(() => usual.blockquote.call(this, text))
    },
    list(text) {
      return nested(() => usual.list.call(this, text))
    },
    emStrong(...args) {
      return nested(() => usual.emStrong.apply(this, args))
    },
    link(text) {
      return nested(() => usual.link.call(this, text))
    },
    /** A footnote looks like a link definition, but isn't one. */
    def(text) {
      return /^ {0,3}\[\^/.test(text) ? undefined : false
    },
    /** A single "~", as in "5~10 天，3~5 人", doesn't strike out text. */
    del(text) {
      return text.startsWith('~~') ? false : undefined
    },
    /** Chinese punctuation ends a URL. "react@19.0.0" is a version, not an email address. */
    url(text) {
      const end = text.search(fullWidthMark)
      const link = usual.url.call(this, end < 0 ? text : text.slice(0, end)) as Tokens.Link | undefined
      return link && /^mailto:.*\.[^.]*\d[^.]*$/.test(link.href) ? undefined : link
    },
    paragraph(text) {
      const paragraph = usual.paragraph.call(this, text)
      const formula = paragraph && findFormulaBlock(text, paragraph.raw.length)
      if (!formula) return paragraph
      this.lexer.inlineQueue.pop()
      return usual.paragraph.call(this, text.slice(0, formula.at))
    },
    inlineText(text) {
      const end = text.indexOf('$', 1)
      return usual.inlineText.call(this, end < 0 ? text : text.slice(0, end))
    },
    table(text) {
      const table = usual.table.call(this, text) as Tokens.Table | undefined
      const joined = table && joinTableRows(table.raw)
      if (!table || joined === table.raw) return table
      return { ...(usual.table.call(this, joined!) as Tokens.Table), raw: table.raw }
    },
  },
})

/** Parses a text into blocks. Their `raw` texts joined are the whole text. */
export const lexMarkdown = (text: string) => marked.lexer(text) as MarkedToken[]

/** Parses the inline content of one line. */
export const lexLine = (line: string) => new marked.Lexer(marked.defaults).inlineTokens(line) as MarkedToken[]
