import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { modelFacts } from '../../../shared/models/models'
import type { LLMProvider } from '../../models/request/types'

interface ImageAttachment {
  name: string
  dataUrl: string
}

const mostImages = 6
const largestImage = 6_291_456
const endings: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
}

/** A hosted model gets images as attachments, which the service reads for it. */
export function canSeeImages({ config }: LLMProvider): boolean {
  return config.visionTransport === 'files-field' || modelFacts(config.model).vision !== false
}

export interface ReferenceImage {
  name: string
  /** The ending of its file's name. */
  ending: string
  bytes: Buffer
}

/** The images of a request that its task will see. Throws a text for the user. */
export function readImages(images: ImageAttachment[]): ReferenceImage[] {
  return images.slice(0, mostImages).map(readImage)
}

/** Saves images as files that their task can look at again. */
export async function saveReferenceImages(
  images: ReferenceImage[],
  folder: string,
  taskId: string,
): Promise<string[]> {
  if (images.length === 0) return []
  const target = join(folder, 'references')
  await mkdir(target, { recursive: true })
  // The pictures are notes of the task, not part of the project around them.
  await writeFile(join(folder, '.gitignore'), '*\n')
  return Promise.all(
    images.map(async ({ name, ending, bytes }, index) => {
      const path = join(target, `${plainName(taskId)}-${index + 1}-${plainName(name)}.${ending}`)
      await writeFile(path, bytes)
      return path
    }),
  )
}

function readImage({ name, dataUrl }: ImageAttachment): ReferenceImage {
  const [, type = '', data = ''] = /^data:([^;,]+);base64,(.+)$/s.exec(dataUrl) ?? []
  const ending = endings[type.toLowerCase()]
  if (!ending) throw new Error(`图片「${name}」的格式不受支持，请使用 PNG、JPG、WEBP 或 GIF`)
  const bytes = Buffer.from(data, 'base64')
  if (bytes.length === 0 || bytes.length > largestImage) throw new Error(`图片「${name}」为空或超过 6 MB`)
  return { name, ending, bytes }
}

/** A part of a file name that is sound on every system. */
function plainName(text: string): string {
  const name = text.replace(/\.[^.]*$/, '').replace(/[^\p{L}\p{N}_-]+/gu, '_')
  return name.slice(0, 60) || 'image'
}
