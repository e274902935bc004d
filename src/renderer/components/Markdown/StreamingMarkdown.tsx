import type { MarkedToken, Token, Tokens } from 'marked'
import { memo, useState, type ReactNode } from 'react'
import { CodeBlock } from './blocks/CodeBlock'
import { GrowingText, type Block } from './reading/GrowingText'
import { Inline } from './blocks/Inline'
import { isSame } from './reading/isSame'
import { Table } from './blocks/Table'
import './markdown.css'

interface StreamingMarkdownProps {
  text: string
  isStreaming?: boolean
}

/** Formatted text. While it grows only its end is read and drawn anew. */
export const StreamingMarkdown = memo(function StreamingMarkdown({
  text,
  isStreaming = false,
}: StreamingMarkdownProps) {
  const [growing] = useState(() => new GrowingText())
  const blocks = growing.blocksOf(text, isStreaming)
  return (
    <div className="markdown">
      {Array.from({ length: Math.ceil(blocks.length / STRETCH) }, (_, at) => (
        <Stretch key={at} blocks={blocks.slice(at * STRETCH, (at + 1) * STRETCH)} />
      ))}
    </div>
  )
})

/** Of a long text the browser skips what is out of sight, and React what stands. */
const STRETCH = 20

const Stretch = memo(
  function Stretch({ blocks }: { blocks: Block[] }) {
    // What is skipped must have nothing in it that is skipped, too: the reader's place would not be held.
    const isWhole = blocks.every((parts) => parts.length === 1)
    return (
      <div
        className={isWhole ? 'markdown-skipped' : undefined}
        style={isWhole ? { containIntrinsicHeight: `auto ${guessHeight(blocks)}px` } : undefined}
      >
        {blocks.map((parts, at) => (
          <BlockView key={at} parts={parts} />
        ))}
      </div>
    )
  },
  (before, after) =>
    before.blocks.length === after.blocks.length &&
    before.blocks.every((block, at) => block === after.blocks[at]),
)

const LINE_PX = 24
const LINE_LENGTH = 50

/** Until it has been seen. */
const guessHeight = (blocks: Block[]) =>
  blocks.flat().reduce((height, { raw }) => {
    const lines = raw.trimEnd().split('\n')
    return height + lines.reduce((sum, { length }) => sum + Math.ceil(length / LINE_LENGTH) * LINE_PX, 0)
  }, 0)

const BlockView = memo(
  function BlockView({ parts }: { parts: Block }): ReactNode {
    const [first] = parts
    if (first?.type === 'table') return <Table parts={parts as Tokens.Table[]} />
    if (first?.type === 'list') return <List parts={parts as Tokens.List[]} />
    if (first?.type === 'code') return <CodeBlock parts={(parts as Tokens.Code[]).map(({ text }) => text)} />
    return first && <Passage token={first} />
  },
  (before, after) =>
    before.parts.length === after.parts.length &&
    before.parts.every((token, at) => isSame(token, after.parts[at])),
)

const Blocks = ({ tokens }: { tokens: Token[] }) =>
  (tokens as MarkedToken[]).map((token, at) => <BlockView key={at} parts={[token]} />)

function Passage({ token }: { token: MarkedToken }): ReactNode {
  switch (token.type) {
    case 'heading': {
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
    case 'html':
      return token.raw.startsWith('<!--') ? null : <p>{token.raw.trim()}</p>
    default:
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

/** The number with which each part of a list begins, whatever its text says. */
function numbersOf(parts: Tokens.List[]): number[] {
  let next = Number(parts[0]?.start || 1)
  return parts.map(({ items }) => (next += items.length) - items.length)
}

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
