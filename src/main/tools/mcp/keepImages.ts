import { createHash } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../../shared/record'
import { userDataFolder } from '../../base/program/appFolders'
import { imageExtensionOf, imageMarker, MAX_IMAGE_BYTES } from '../registry/imageMarker'

/** Of this run of the program. */
export const mcpImageFolder = () => join(userDataFolder(), 'mcp-images')

/**
 * Puts the images of an answer into files, which the model is shown: it could make nothing of their bytes as text.
 */
export async function keepImages(
  content: readonly unknown[],
): Promise<{ content: unknown[]; shownImages: string[] }> {
  const shownImages: string[] = []
  const parts = content.map(async (part) => {
    const extension = isRecord(part) && part.type === 'image' && imageExtensionOf(String(part.mimeType))
    if (!extension) return part
    const bytes = Buffer.from(String(part.data), 'base64')
    if (bytes.length === 0 || bytes.length > MAX_IMAGE_BYTES)
      return { type: 'text', text: '（图片为空或超过 6 MB，无法显示）' }
    const path = join(mcpImageFolder(), `${createHash('sha256').update(bytes).digest('hex')}.${extension}`)
    await mkdir(mcpImageFolder(), { recursive: true })
    await writeFile(path, bytes)
    shownImages.push(path)
    return { type: 'text', text: imageMarker(path) }
  })
  return { content: await Promise.all(parts), shownImages }
}
