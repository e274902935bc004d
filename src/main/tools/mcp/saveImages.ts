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
  const shownImages: string[] = []
  const parts = content.map(async (part) => {
    const found = binaryDataOf(part)
    if (!found) return part
    const bytes = Buffer.from(found.base64, 'base64')
    const image = imageTypeOf(bytes)
    if (!image) return { type: 'text', text: `（${found.type || '二进制'} 内容，无法显示）` }
    if (bytes.length > MAX_IMAGE_BYTES) return { type: 'text', text: '（图片超过 6 MB，无法显示）' }
    const path = join(
      mcpImageFolder(),
      `${createHash('sha256').update(bytes).digest('hex')}.${image.extension}`,
    )
    await mkdir(mcpImageFolder(), { recursive: true })
    await writeFile(path, bytes)
    shownImages.push(path)
    return { type: 'text', text: imageMarker(path) }
  })
  return { content: await Promise.all(parts), shownImages }
}
