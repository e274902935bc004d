/*
 * Reads a message in whichever form it holds. The block list wins over the plain string unless it
 * is missing or empty, and text and images are both taken from that one choice.
 */
import type { ContentBlock, LLMMessage } from './types'

export function contentOf(message: LLMMessage): string | ContentBlock[] {
  return message.contentBlocks && message.contentBlocks.length > 0 ? message.contentBlocks : message.content
}

/** Returns the text of a message, without its images. */
export function textOf(message: LLMMessage): string {
  const content = contentOf(message)
  if (typeof content === 'string') return content
  return content.flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n')
}

/** Returns the images of a message. */
export function imagesOf(message: LLMMessage): { type: string; base64: string }[] {
  const content = contentOf(message)
  if (typeof content === 'string') return []
  return content.flatMap((block) => {
    // The prefix "data:image/png;base64," yields the type "image/png", and the rest is the data.
    // An image given by a web address doesn't match and is left out.
    const parts = block.type === 'image_url' ? /^data:([^;,]+);base64,/.exec(block.image_url.url) : null
    if (!parts || block.type !== 'image_url') return []
    return [{ type: parts[1] ?? '', base64: block.image_url.url.slice(parts[0].length) }]
  })
}
