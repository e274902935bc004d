import { readFile, stat } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { textOf } from '../../models/request/messageContent'
import type { LLMMessage, ShownImage } from '../../models/request/types'
import { digestOf, markedPaths, shownDigest } from '../../tools/registry/imageMarker'
import type { BaseTool } from '../../tools/registry/BaseTool'
import type { ToolResult } from '../../tools/registry/types'
import { runningTask } from '../task/runningTasks'

/**
 * Registers the images that a tool returns. Inside a task only registered images are shown, because any text may
 * contain an image marker.
 */
export function registerToolImages(tool: Pick<BaseTool, 'showsImages'>, result: ToolResult): void {
  if (!tool.showsImages || typeof result === 'string') return
  const { path, shownImages = [] } = result
  for (const image of [path, ...shownImages])
    if (typeof image === 'string') runningTask()?.images.shownByTools.add(resolve(image))
}

/** Returns the paths of the images that tool messages refer to, without duplicates. */
export function collectMarkedImages(messages: LLMMessage[]): string[] {
  const shownByTools = runningTask()?.images.shownByTools
  const paths = messages.flatMap((message) =>
    message.role === 'tool' ? markedPaths(textOf(message)).map((path) => resolve(path)) : [],
  )
  return [...new Set(paths)].filter((path) => !shownByTools || shownByTools.has(path))
}

/** Returns the images at the given paths, without those that were deleted or replaced since a tool has shown them. */
export async function imagesAt(paths: string[]): Promise<ShownImage[]> {
  const images = await Promise.all(paths.map((path) => imageAt(path).catch(() => undefined)))
  return images.filter((image) => image !== undefined)
}

async function imageAt(path: string): Promise<ShownImage | undefined> {
  const { mtimeMs } = await stat(path)
  const digest = digestOf(await readFile(path))
  return digest === (shownDigest(path) ?? digest) ? { path, mtimeMs, digest } : undefined
}

/**
 * Returns a message with the images that the latest tool calls refer to, or undefined if the conversation already
 * contains them.
 */
export async function messageOfImages(
  answers: LLMMessage[],
  conversation: LLMMessage[],
): Promise<LLMMessage | undefined> {
  const known = conversation.flatMap(({ images = [] }) => images)
  const isNew = ({ path, mtimeMs }: ShownImage) =>
    !known.some((image) => image.path === path && image.mtimeMs === mtimeMs)
  const images = (await imagesAt(collectMarkedImages(answers))).filter(isNew)
  if (images.length === 0) return undefined
  return { role: 'user', content: `【视觉反馈】你刚才查看的图片：${namesOf(images)}`, images }
}

/** Names the images that a user has sent, so that a model can look at them again. */
export const placesOf = (images: ShownImage[]): string =>
  images.length > 0 ? `附图：${images.map(({ path }) => path).join('、')}` : ''

export const namesOf = (images: ShownImage[]): string => images.map(({ path }) => basename(path)).join('、')
