import type { MarkedToken, Token } from 'marked'
import type { ReactNode } from 'react'

/** Words with their emphasis, links and code. */
export function Inline({ tokens = [] }: { tokens?: Token[] }): ReactNode {
  return (tokens as MarkedToken[]).map((token, at) => <Word key={at} token={token} />)
}

function Word({ token }: { token: MarkedToken }): ReactNode {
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
          <Inline tokens={token.tokens} />
        </Link>
      )
    // An address in an answer must not be called up unasked: it could carry off what the agent has read.
    case 'image':
      return <Link address={token.href}>{token.text || token.href}</Link>
    case 'br':
      return <br />
    case 'checkbox':
      return <input type="checkbox" checked={token.checked} readOnly tabIndex={-1} />
    case 'html':
      return /^<br\s*\/?>$/i.test(token.raw) ? <br /> : token.raw
    case 'text':
      return token.tokens ? <Inline tokens={token.tokens} /> : withCharacters(token.text)
    default:
      return 'text' in token ? token.text : token.raw
  }
}

function Link({ address, children }: { address: string; children: ReactNode }) {
  return /^(https?:|mailto:)/i.test(address) ? <a href={address}>{children}</a> : <span>{children}</span>
}

/** With the characters for which names like `&nbsp;` stand. */
function withCharacters(text: string): string {
  return text.replace(/&(?:#\d+|#x[\da-f]+|[a-z][a-z\d]*);/gi, (name) => {
    const element = document.createElement('i')
    element.innerHTML = name
    return element.textContent
  })
}
