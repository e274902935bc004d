/*
 * Draws one block of parsed Markdown, choosing by the type of its first token. Tables, lists and
 * code use all parts of the block, while other blocks are a single token. Quotes and list items
 * hold blocks themselves, so their tokens are nested and come back to BlockView one by one, until
 * inline content, a table or code is reached. Comparisons with isSame stop the rendering at blocks
 * and list parts that haven't changed.
 */
import type { Token, Tokens } from 'marked'
import { memo, type ReactNode } from 'react'
import { CodeBlock } from '../code/CodeBlock'
import { DiagramBlock } from '../diagrams/DiagramBlock'
import type { Block, ReadToken } from '../reading/GrowingText'
import { isSame } from '../reading/isSame'
import type { MarkdownToken } from '../reading/lexMarkdown'
import { nestTokens } from '../reading/nestHtml'
import { drawNested } from './drawNested'
import { Inline } from './Inline'
import { Table } from './Table'

/** A block of the text. It is only rendered again if it has changed. */
export const BlockView = memo(
  function BlockView({ parts }: { parts: Block }): ReactNode {
    const [first] = parts
    if (first?.type === 'table') return <Table parts={parts as Tokens.Table[]} />
    if (first?.type === 'list') return <List parts={parts as Tokens.List[]} />
    if (first?.type === 'code') return <Code parts={parts as (Tokens.Code & ReadToken)[]} />
    return first && <Passage token={first} />
  },
  (before, after) =>
    before.parts.length === after.parts.length &&
    before.parts.every((token, at) => isSame(token, after.parts[at])),
)

const Blocks = ({ tokens }: { tokens: Token[] }) =>
  drawNested(nestTokens(tokens as MarkdownToken[]), (token, at) => <BlockView key={at} parts={[token]} />)

function Code({ parts }: { parts: (Tokens.Code & ReadToken)[] }) {
  const texts = parts.map(({ text }) => text)
  // Takes the first word after the fence, so "ts title=x" gives "ts". The pattern also matches an
  // empty string, so the result is never null.
  const language = /^\S*/.exec(parts[0]?.lang ?? '')![0]
  // The last part decides for the whole block, since it is the one that grows.
  const isOpen = parts.at(-1)?.isOpen
  if (/^mermaid$/i.test(language) && !isOpen && texts.some((text) => text.trim()))
    return <DiagramBlock source={texts.join('\n')} />
  return <CodeBlock parts={texts} language={language} isStreaming={isOpen} />
}

function Passage({ token }: { token: MarkdownToken }): ReactNode {
  switch (token.type) {
    case 'heading': {
      // The cast only narrows the type for JSX. A depth of 3 still gives "h3" at run time.
      const Heading = `h${token.depth as 1}` as const
      return (
        <Heading>
          <Inline tokens={token.tokens} />
        </Heading>
      )
    }
    case 'paragraph':
      return (
        <p>
          <Inline tokens={token.tokens} />
        </p>
      )
    case 'blockquote':
      return (
        <blockquote>
          <Blocks tokens={token.tokens} />
        </blockquote>
      )
    case 'hr':
      return <hr />
    case 'space':
    case 'def':
      return null
    default:
      // Other tokens, such as the bare text in a list item, are inline content without a paragraph
      // around them.
      return <Inline tokens={[token]} />
  }
}

function List({ parts }: { parts: Tokens.List[] }) {
  const starts = numbersOf(parts)
  return (
    <div>
      {parts.map((part, at) => (
        <ListItems key={at} part={part} start={starts[at]!} />
      ))}
    </div>
  )
}

/** Returns the first number of each part of a list. The numbers in the text are ignored, except the first. */
function numbersOf(parts: Tokens.List[]): number[] {
  let next = Number(parts[0]?.start || 1)
  // `next` is moved past the part first, and the subtraction gives back its start. A list that
  // begins at 3 with parts of 2 and 4 items gives [3, 5].
  return parts.map(({ items }) => (next += items.length) - items.length)
}

/**
 * The start is compared as well, because an earlier part that gains an item shifts these numbers
 * although the part itself is the same.
 */
const ListItems = memo(
  function ListItems({ part, start }: { part: Tokens.List; start: number }) {
    const items = part.items.map(({ task, tokens }, at) => (
      <li key={at} data-task={task || undefined}>
        <Blocks tokens={tokens} />
      </li>
    ))
    return part.ordered ? <ol start={start}>{items}</ol> : <ul>{items}</ul>
  },
  (before, after) => before.start === after.start && isSame(before.part, after.part),
)
