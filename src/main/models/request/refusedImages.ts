import { basename } from 'node:path'
import { contentOf, imagesOf, textOf } from './messageContent'
import type { ContentBlock, LLMMessage } from './types'

/** Identifies images by their length and end, which is enough to find one again. */
export type RefusedImages = ReadonlySet<string>

const idOf = (url: string): string => `${url.length} ${url.slice(-200)}`

const imageUrls = (message: LLMMessage): string[] => {
  const content = contentOf(message)
  const blocks: ContentBlock[] = typeof content === 'string' ? [] : content
  return blocks.flatMap((block) => (block.type === 'image_url' ? [block.image_url.url] : []))
}

/**
 * Adds all images that may be left out of a request: those from tools and from earlier messages, but not those that the
 * user has just attached.
 */
export function withEarlierImages(refused: RefusedImages, messages: LLMMessage[]): RefusedImages {
  const lastSaid = messages.findLastIndex(({ said }) => said !== undefined)
  const newest = lastSaid >= 0 ? lastSaid : messages.findLastIndex(({ role }) => role === 'user')
  const earlier = messages.filter((_, at) => at !== newest).flatMap(imageUrls)
  return new Set([...refused, ...earlier.map(idOf)])
}

/** Returns the messages without the images that the service has refused. */
export function withoutRefusedImages(messages: LLMMessage[], refused: RefusedImages): LLMMessage[] {
  if (refused.size === 0) return messages
  const isRefused = (message: LLMMessage) => imageUrls(message).some((url) => refused.has(idOf(url)))
  return messages.map((message) => (isRefused(message) ? withoutImages(message) : message))
}

const converted = new WeakMap<LLMMessage, LLMMessage>()

/** Returns a message that tells the model which images it doesn't see. */
export function withoutImages(message: LLMMessage): LLMMessage {
  const { images = [] } = message
  if (images.length === 0 && imagesOf(message).length === 0) return message
  const known = converted.get(message)
  if (known) return known
  const names = images.map(({ path }) => basename(path)).join('、')
  const content =
    `${textOf(message)}\n（这里的图片没有发给你，你没有看到它们${names && `：${names}`}）`.trim()
  const plain = { ...message, content, contentBlocks: undefined }
  converted.set(message, plain)
  return plain
}
