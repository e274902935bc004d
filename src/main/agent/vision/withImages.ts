import { readFile, stat } from 'node:fs/promises'
import { imageProblem } from '../../models/request/imageProblem'
import { withoutImages } from '../../models/request/refusedImages'
import type { ImageBlock, LLMMessage, ProviderConfig, ShownImage } from '../../models/request/types'
import { digestOf, imageTypeOf, MAX_IMAGE_BYTES } from '../../tools/registry/imageMarker'
import { runningTask } from '../task/runningTasks'

/**
 * Old images are dropped in groups of this size, so that the beginning of the request stays the same for many rounds
 * and remains cached.
 */
const dropGroupSize = 8

/**
 * Adds the images to the messages of a request. A model without vision is told which ones it doesn't see.
 */
export async function withImages(conversation: LLMMessage[], config: ProviderConfig): Promise<LLMMessage[]> {
  const imageIndexes = conversation.flatMap(({ images = [] }, at) => images.map(() => at))
  if (imageIndexes.length === 0) return conversation
  if (imageProblem(config)) return conversation.map(withoutImages)
  // As attachments, only new images are sent, because the model has already described the earlier ones.
  const lastSeen =
    config.visionTransport === 'files-field'
      ? conversation.findLastIndex(({ role }) => role === 'assistant')
      : -1
  const dropped = Math.max(0, Math.ceil(imageIndexes.length / dropGroupSize) - 2) * dropGroupSize
  const first = Math.max(lastSeen + 1, imageIndexes[dropped]!)
  return Promise.all(
    conversation.map((message, at) => (message.images && at >= first ? withImageBlocks(message) : message)),
  )
}

const cached = new WeakMap<LLMMessage, LLMMessage>()

async function withImageBlocks(message: LLMMessage): Promise<LLMMessage> {
  const blocks = (await Promise.all((message.images ?? []).map(readImage))).filter(
    (block) => block !== undefined,
  )
  const before = cached.get(message)
  if (before?.contentBlocks?.length === blocks.length + 1) return before
  const text = typeof message.content === 'string' ? message.content : ''
  const shown: LLMMessage = { ...message, contentBlocks: [{ type: 'text', text }, ...blocks] }
  cached.set(message, shown)
  return shown
}

/**
 * Returns an image as a content block, or undefined if its type isn't supported or the file has changed. Cached for the
 * duration of the task.
 */
async function readImage({ path, mtimeMs, digest }: ShownImage): Promise<ImageBlock | undefined> {
  const blocks = runningTask()?.images.blocks
  const key = `${path}@${mtimeMs}@${digest}`
  const cached = blocks?.get(key)
  if (cached) return cached
  try {
    const file = await stat(path)
    if (file.mtimeMs !== mtimeMs || file.size === 0 || file.size > MAX_IMAGE_BYTES) return undefined
    const bytes = await readFile(path)
    const image = imageTypeOf(bytes)
    if (!image || (digest && digest !== digestOf(bytes))) return undefined
    const url = `data:${image.mimeType};base64,${bytes.toString('base64')}`
    const block: ImageBlock = { type: 'image_url', image_url: { url } }
    blocks?.set(key, block)
    return block
  } catch {
    return undefined // deleted or unreadable: continue without the image
  }
}
