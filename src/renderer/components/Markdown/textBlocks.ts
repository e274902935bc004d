import { parseMarkdownIntoBlocks } from 'streamdown/core'

/** The next piece may still change the last two blocks: a line under a paragraph makes it a heading. */
const OPEN_BLOCKS = 2

/** Splits a growing text into its blocks, reading only what may have changed since the last time. */
export function textBlocks(): (text: string) => string[] {
  let last = ''
  let settled = ''
  let blocks: string[] = []
  return (text) => {
    if (text === last) return blocks
    const continues = settled !== '' && text.startsWith(settled)
    const kept = continues ? blocks.slice(0, -OPEN_BLOCKS) : []
    blocks = [...kept, ...parseMarkdownIntoBlocks(continues ? text.slice(settled.length) : text)]
    settled = (continues ? settled : '') + blocks.slice(kept.length, -OPEN_BLOCKS).join('')
    last = text
    return blocks
  }
}
