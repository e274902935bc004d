import { resolveToolPath } from '../../../workspace/folders/pathRules'
import type { ToolContext } from '../../registry/types'
import type { Painters } from './painters'
import { readPicture } from './readPicture'

/** Returns the URLs among the sources of pictures. These pictures have to be downloaded. */
export const picturesToDownload = (sources: string[]): string[] =>
  sources.map((source) => source.trim()).filter((source) => /^https?:/i.test(source))

/** Returns a function that reads the pictures that a task has access to. */
export function pictureReader(context: ToolContext, { drawPicture }: Painters) {
  const resolvePath = (path: string) => resolveToolPath(path, context, 'read')
  return (source: string) => readPicture(source, { resolvePath, drawPicture, signal: context.signal })
}

/**
 * Reads several pictures in parallel. Returns their data URIs by source, and a message for the model for each one
 * that can't be read.
 */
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
