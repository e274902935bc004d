import { resolveToolPath } from '../../../workspace/folders/pathRules'
import type { ConsentRequest, ToolContext } from '../../registry/types'
import type { Painters } from './painters'
import { readPicture } from './readPicture'

export const isWebAddress = (source: string) => /^https?:/i.test(source)

/** What the user is asked before pictures are fetched: a query could carry off what the task has read. */
export function downloadConsent(addresses: string[]): ConsentRequest | undefined {
  const asked = addresses.filter((address) => address.includes('?'))
  if (asked.length === 0) return undefined
  return { reason: '文档要从网上下载图片，地址中的参数会发给对方', subject: asked.join('\n') }
}

/** Reads the pictures that a task may read. */
export function pictureReader(context: ToolContext, { drawPicture }: Painters) {
  const resolvePath = (path: string) => resolveToolPath(path, context, 'read')
  return (source: string) => readPicture(source, { resolvePath, drawPicture, signal: context.signal })
}

/** Reads pictures side by side: their data by what they were asked for, and for the model which are missing. */
export async function readPictures(
  sources: Iterable<string>,
  read: (source: string) => Promise<string>,
): Promise<{ pictures: Map<string, string>; missing: string[] }> {
  const pictures = new Map<string, string>()
  const missing: string[] = []
  const find = async (source: string) => {
    try {
      pictures.set(source, await read(source))
    } catch (error) {
      missing.push(`缺少图片 ${source.slice(0, 100) || '（没有给出地址）'}：${(error as Error).message}`)
    }
  }
  await Promise.all(Array.from(new Set(sources), find))
  return { pictures, missing }
}
