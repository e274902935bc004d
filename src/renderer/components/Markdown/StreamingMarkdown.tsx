import { memo, useState } from 'react'
import { PlainIfBroken } from '../controls/PlainIfBroken'
import { BlockView } from './blocks/BlockView'
import { drawNested } from './blocks/drawNested'
import { chunk } from './chunk'
import { GrowingText, type Block } from './reading/GrowingText'
import { nestBlocks, type HtmlElement } from './reading/nestHtml'
import './markdown.css'

interface StreamingMarkdownProps {
  text: string
  isStreaming?: boolean
  className?: string
}

/** A formatted answer. While it is streaming, only its end is parsed and rendered again. */
export const StreamingMarkdown = memo(function StreamingMarkdown(props: StreamingMarkdownProps) {
  return (
    <PlainIfBroken text={props.text}>
      <Formatted {...props} />
    </PlainIfBroken>
  )
})

function Formatted({ text, isStreaming = false, className = '' }: StreamingMarkdownProps) {
  const [growing] = useState(() => new GrowingText())
  const blocks = nestBlocks(growing.blocksOf(text, isStreaming))
  if (!text) return null
  return (
    <div className={`markdown ${className}`}>
      {chunk(blocks, BLOCKS_PER_SECTION).map((section, at) => (
        <Section key={at} blocks={section} />
      ))}
    </div>
  )
}

/**
 * The number of blocks in a section. The browser skips invisible
 * sections of a long text, and React the unchanged ones.
 */
const BLOCKS_PER_SECTION = 20

type Shown = Block | HtmlElement<Block>

const Section = memo(
  function Section({ blocks }: { blocks: Shown[] }) {
    // Skipped sections must not contain skipped parts, because the scroll position would change.
    const isWhole = blocks.every((block) => Array.isArray(block) && block.length === 1)
    return (
      <div
        className={isWhole ? 'markdown-skipped' : undefined}
        style={isWhole ? { containIntrinsicHeight: `auto ${guessHeight(blocks as Block[])}px` } : undefined}
      >
        {drawNested(blocks, (parts, at) => (
          <BlockView key={`${at} ${parts[0]?.reading ?? 0}`} parts={parts} />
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

/** Estimates the height of a section that has not been rendered yet. */
const guessHeight = (blocks: Block[]) =>
  blocks.flat().reduce((height, { raw }) => {
    const lines = raw.trimEnd().split('\n')
    return height + lines.reduce((sum, { length }) => sum + Math.ceil(length / LINE_LENGTH) * LINE_PX, 0)
  }, 0)
