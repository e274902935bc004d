import { stat } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { textOf } from '../../models/request/messageContent'
import type { LLMMessage, ShownImage } from '../../models/request/types'
import { markedPaths } from '../../tools/registry/imageMarker'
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

/** The images that tool messages ask to show, each once. */
export function collectMarkedImages(messages: LLMMessage[]): string[] {
  const shownByTools = runningTask()?.images.shownByTools
  const paths = messages.flatMap((message) =>
    message.role === 'tool' ? markedPaths(textOf(message)).map((path) => resolve(path)) : [],
  )
  return [...new Set(paths)].filter((path) => !shownByTools || shownByTools.has(path))
}

/** Without those that are gone. */
export async function imagesAt(paths: string[]): Promise<ShownImage[]> {
  const images = paths.map((path) =>
    stat(path).then(
      ({ mtimeMs }) => ({ path, mtimeMs }),
      () => undefined,
    ),
  )
  return (await Promise.all(images)).filter((image) => image !== undefined)
}

/** Shows the model the images for which its calls have asked, unless they stand in the conversation already. */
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

export const namesOf = (images: ShownImage[]): string => images.map(({ path }) => basename(path)).join('、')
