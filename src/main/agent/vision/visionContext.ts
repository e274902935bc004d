import { readFile, stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import { textOf } from '../../models/request/messageContent'
import type { ImageBlock, LLMMessage } from '../../models/request/types'
import { imageTypeOf, markedPaths, MAX_IMAGE_BYTES } from '../../tools/registry/imageMarker'
import type { BaseTool } from '../../tools/registry/BaseTool'
import type { ToolResult } from '../../tools/registry/types'
import { runningTask } from '../task/runningTasks'

/** Notes the images that a tool shows. Inside a task no other is shown: anyone may write a marker into a text. */
export function noteToolImages(tool: Pick<BaseTool, 'showsImages'>, result: ToolResult): void {
  if (!tool.showsImages || typeof result === 'string') return
  const { path, shownImages = [] } = result
  for (const image of [path, ...shownImages])
    if (typeof image === 'string') runningTask()?.images.shownByTools.add(resolve(image))
}

const markersOf = new WeakMap<LLMMessage, string[]>()

/** The images that tool messages ask to show, each once. */
export function collectMarkedImages(messages: LLMMessage[]): string[] {
  const shownByTools = runningTask()?.images.shownByTools
  const paths = new Set<string>()
  for (const message of messages)
    for (const path of pathsIn(message)) if (!shownByTools || shownByTools.has(path)) paths.add(path)
  return [...paths]
}

function pathsIn(message: LLMMessage): string[] {
  if (message.role !== 'tool') return []
  const known = markersOf.get(message)
  if (known) return known
  const paths = markedPaths(textOf(message)).map((path) => resolve(path))
  markersOf.set(message, paths)
  return paths
}

/**
 * Puts the reference images on the request's first user message, and new images of tools behind its
 * last. The messages themselves stay as they are: only the request's list changes.
 */
export async function applyVisionContext(
  request: LLMMessage[],
  referenceImages: string[],
  shownImages: Set<string>,
  markedImages: string[],
  { attachRefsToFirstUser = true }: { attachRefsToFirstUser?: boolean } = {},
): Promise<void> {
  const references = await readImages(referenceImages)
  const firstUser = request.findIndex((message) => message.role === 'user')
  const first = request[firstUser]
  if (first && attachRefsToFirstUser && references.length > 0) {
    const text = textOf(first)
    const words = text.trim() ? [{ type: 'text' as const, text }] : []
    request[firstUser] = { ...first, contentBlocks: [...words, ...references] }
  }

  const newPaths = markedImages.filter((path) => !shownImages.has(path))
  for (const path of newPaths) shownImages.add(path)
  const news = await readImages(newPaths)
  if (news.length === 0) return
  const text = references.length > 0 ? COMPARE_IMAGES : LOOK_AT_IMAGES
  request.push({
    role: 'user',
    content: text,
    contentBlocks: [{ type: 'text', text }, ...references, ...news],
  })
}

const LOOK_AT_IMAGES = '【视觉反馈】以下是你刚才查看的图片，请直接基于画面内容继续。'
const COMPARE_IMAGES =
  '【视觉反馈】以下先是设计参考图，后面是最新的画面。请逐项对比：布局、组件层级、间距、颜色、字号、圆角、边框和各种状态；有差异就修正，没有差异就说“已一致”。'

async function readImages(paths: string[]): Promise<ImageBlock[]> {
  return (await Promise.all(paths.map(readImage))).filter((block) => block !== undefined)
}

/** Nothing when the file is no image that a model takes. An unchanged one is read once a task. */
async function readImage(path: string): Promise<ImageBlock | undefined> {
  try {
    const { size, mtimeMs } = await stat(path)
    if (size === 0 || size > MAX_IMAGE_BYTES) return undefined
    const blocks = runningTask()?.images.blocks
    const known = blocks?.get(path)
    if (known?.mtimeMs === mtimeMs) return known.block
    const bytes = await readFile(path)
    const image = imageTypeOf(bytes)
    if (!image) return undefined
    const url = `data:${image.mimeType};base64,${bytes.toString('base64')}`
    const block: ImageBlock = { type: 'image_url', image_url: { url } }
    blocks?.set(path, { mtimeMs, block })
    return block
  } catch {
    return undefined // gone or unreadable: the task goes on without it
  }
}
