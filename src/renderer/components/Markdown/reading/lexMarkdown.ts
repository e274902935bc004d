import { Marked, Tokenizer, type Lexer, type MarkedToken, type Tokens } from 'marked'

const fullWidthMark = /[，。；：！？、（）《》“”‘’【】…]/

/** Chinese has no blanks between words, by which the usual rules know where an emphasis ends. */
const strong = {
  name: 'strong',
  level: 'inline' as const,
  start: (text: string) => text.indexOf('**'),
  tokenizer(this: { lexer: Lexer }, text: string) {
    const [raw, inner] = /^\*\*(?![\s*])((?:`[^`]*`|[^*`]|\*(?!\*))+?)(?<!\s)\*\*(?!\*)/.exec(text) ?? []
    if (!raw || !inner) return undefined
    return { type: 'strong', raw, text: inner, tokens: this.lexer.inlineTokens(inner) }
  },
}

const marked = new Marked({
  extensions: [strong],
  tokenizer: {
    /** "5~10 天，3~5 人" strikes nothing out. */
    del(text) {
      return text.startsWith('~~') ? false : undefined
    },
    /** An address ends where the sentence goes on. */
    url(text) {
      const end = text.search(fullWidthMark)
      return Tokenizer.prototype.url.call(this, end < 0 ? text : text.slice(0, end)) as
        Tokens.Link | undefined
    },
  },
})

/** The blocks of a formatted text. Their `raw` texts make up the whole. */
export const lexMarkdown = (text: string) => marked.lexer(text) as MarkedToken[]
