/*
 * Turns inline tokens into React nodes. Inline puts the tokens into the HTML elements around them
 * and hands each to Word, which calls Inline again for emphasis, links and other content with
 * tokens of its own. Citations become marks only below a HasSources provider whose value is true.
 */
import type { Token } from 'marked'
import { createContext, use, type ReactNode } from 'react'
import type { Citation } from '../reading/citation'
import type { MarkdownToken } from '../reading/lexMarkdown'
import { nestTokens } from '../reading/nestHtml'
import { drawNested } from './drawNested'
import { Formula } from './Formula'
import { Link } from './Link'
import { Picture } from './Picture'

/** Renders inline content: emphasis, links and code. */
export const Inline = ({ tokens = [] }: { tokens?: Token[] }): ReactNode =>
  drawNested(nestTokens(tokens as MarkdownToken[]), (token, at) => <Word key={at} token={token} />)

function Word({ token }: { token: MarkdownToken }): ReactNode {
  switch (token.type) {
    case 'strong':
    case 'em':
    case 'del': {
      const Tag = token.type
      return (
        <Tag>
          <Inline tokens={token.tokens} />
        </Tag>
      )
    }
    case 'codespan':
      return <code>{token.text}</code>
    case 'link':
      return (
        <Link address={token.href}>
          {token.text === token.href ? token.text : <Inline tokens={token.tokens} />}
        </Link>
      )
    case 'image':
      return <Picture address={token.href} label={token.text} />
    case 'br':
      return <br />
    case 'checkbox':
      return <input type="checkbox" checked={token.checked} readOnly tabIndex={-1} />
    case 'citation':
      return <CitationMark {...token} />
    case 'formula':
      // A formula without its end stays text, so KaTeX isn't given half of it.
      return token.isOpen ? token.text : <Formula {...token} />
    case 'text':
      // A text token can be a mere container, as in list items. Its tokens then take precedence,
      // because its own text still has the Markdown signs.
      return token.tokens ? <Inline tokens={token.tokens} /> : decodeText(token.text)
    default:
      // Types without a case still show their text or source, so that no content disappears.
      return 'text' in token ? token.text : token.raw
  }
}

/**
 * Replaces HTML entities such as `&nbsp;` by their characters, and "~" between numbers by a full-width tilde.
 */
function decodeText(text: string): string {
  // The lookarounds leave the digits out of the match, so "1~2~3" gets both tildes replaced. Only
  // the matched entity is put into innerHTML, not the text around it: "3~5 &amp; 7" becomes "3～5 &
  // 7", and an unknown name such as "&foo;" comes back unchanged.
  return text.replace(/(?<=\d)~(?=\d)/g, '～').replace(/&(?:#\d+|#x[\da-f]+|[a-z][a-z\d]*);/gi, (name) => {
    const element = document.createElement('i')
    element.innerHTML = name
    return element.textContent
  })
}

/** Whether the text has a list of sources. Otherwise, "[1]" is normal text. */
export const HasSources = createContext(false)

const CitationMark = ({ index, label }: Citation) =>
  use(HasSources) ? (
    <span className="ref-citation" data-ref-idx={index}>
      <span className="ref-citation-text">{label}</span>
    </span>
  ) : (
    label
  )
