import { resolveToolPath } from '../../../workspace/folders/pathRules'
import type { ToolContext } from '../../registry/types'
import type { Painters } from './painters'
import { readPicture } from './readPicture'

export const isWebAddress = (source: string) => /^https?:/i.test(source)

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
