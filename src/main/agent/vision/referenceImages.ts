import type { AttachedFile } from '../../../shared/hostApi/chat'
import { imageTypeOf, MAX_IMAGE_BYTES } from '../../tools/registry/imageMarker'
import { writeTaskNote } from '../../workspace/folders/ownNotes'

interface ImageAttachment {
  name: string
  dataUrl: string
}

const maxImages = 6

export interface ReferenceFile {
  name: string
  extension: string
  bytes: Buffer
}

/** The images of a request that its task will see. Throws a text for the user. */
export function readImages(images: ImageAttachment[]): ReferenceFile[] {
  return images.slice(0, maxImages).map(readImage)
}

/** Saves what was sent along as files that the task can look at again. */
export async function saveReferences(
  files: ReferenceFile[],
  folder: string,
  taskId: string,
): Promise<string[]> {
  const paths: string[] = []
  for (const [index, { name, extension, bytes }] of files.entries()) {
    const fileName = `${plainName(taskId)}-${index + 1}-${plainName(name)}.${extension}`
    paths.push(await writeTaskNote(folder, ['references', fileName], bytes))
  }
  return paths
}

function readImage({ name, dataUrl }: ImageAttachment): ReferenceFile {
  const bytes = Buffer.from(dataUrl.replace(/^data:[^,]*,/, ''), 'base64')
  if (bytes.length === 0 || bytes.length > MAX_IMAGE_BYTES) throw new Error(`图片「${name}」为空或超过 6 MB`)
  const image = imageTypeOf(bytes)
  if (!image) throw new Error(`图片「${name}」的格式不受支持，请使用 PNG、JPG、WEBP 或 GIF`)
  return { name, extension: image.extension, bytes }
}

/** The bytes of files that are neither text nor image. */
export const readFiles = (files: AttachedFile[]): ReferenceFile[] =>
  files.map(({ name, base64 }) => ({
    name,
    extension: /\.([a-z0-9]{1,10})$/i.exec(name)?.[1] ?? 'bin',
    bytes: Buffer.from(base64.slice(base64.indexOf(',') + 1), 'base64'),
  }))

/** A part of a file name that is sound on every system. */
function plainName(text: string): string {
  const name = text.replace(/\.[^.]*$/, '').replace(/[^\p{L}\p{N}_-]+/gu, '_')
  return name.slice(0, 60) || 'image'
}
