import { createHash } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../../shared/record'
import { userDataFolder } from '../../base/program/appFolders'
import { imageMarker, imageTypeOf, MAX_IMAGE_BYTES } from '../registry/imageMarker'

/** The folder for images from MCP servers. It is emptied at the next start. */
export const mcpImageFolder = () => join(userDataFolder(), 'mcp-images')

/** Returns the binary data in a part of a result, such as an image, audio or a file. */
export function binaryDataOf(part: unknown): { type: string; base64: string } | undefined {
  if (!isRecord(part)) return undefined
  const { mimeType, data, blob } = isRecord(part.resource) ? part.resource : part
  const base64 = blob ?? data
  return typeof base64 === 'string' ? { type: String(mimeType ?? ''), base64 } : undefined
}

/**
 * Saves the images of a result as files, which are then shown to the model. Other binary data is replaced by a note,
 * because a model can't read it as text.
 */
export async function saveImages(
  content: readonly unknown[],
): Promise<{ content: unknown[]; shownImages: string[] }> {
  const parts = await Promise.all(content.map(saveImage))
  return { content: parts.map(({ part }) => part), shownImages: parts.flatMap(({ path }) => path ?? []) }
}

async function saveImage(part: unknown): Promise<{ part: unknown; path?: string }> {
  const found = binaryDataOf(part)
  if (!found) return { part }
  const bytes = Buffer.from(found.base64, 'base64')
  const image = imageTypeOf(bytes)
  if (!image) return { part: textPart(`（${found.type || '二进制'} 内容，无法显示）`) }
  if (bytes.length > MAX_IMAGE_BYTES) return { part: textPart('（图片超过 6 MB，无法显示）') }
  const name = createHash('sha256').update(bytes).digest('hex')
  const path = join(mcpImageFolder(), `${name}.${image.extension}`)
  await mkdir(mcpImageFolder(), { recursive: true })
  await writeFile(path, bytes)
  return { part: textPart(imageMarker(path, bytes)), path }
}

const textPart = (text: string) => ({ type: 'text', text })
