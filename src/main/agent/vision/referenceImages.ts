import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { AttachedFile } from '../../../shared/hostApi/chat'
import { ignoreMissing } from '../../base/files/fileEntry'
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

/** Decodes the images of a request. Throws an error with a message for the user if one is invalid. */
export function readImages(images: ImageAttachment[]): ReferenceFile[] {
  return images.slice(0, maxImages).map(readImage)
}

/**
 * Saves attachments as files, so that the task can read them again. Returns their paths. An attachment that was saved
 * before isn't written again.
 */
export async function saveReferences(files: ReferenceFile[], notes: string): Promise<string[]> {
  const paths: string[] = []
  for (const file of files) paths.push(await saveReference(file, notes))
  return paths
}

/** Saves under a new name if an earlier task has changed the existing copy. */
async function saveReference({ name, extension, bytes }: ReferenceFile, notes: string): Promise<string> {
  const version = createHash('sha256').update(bytes).digest('hex').slice(0, 8)
  for (let copy = 1; ; copy++) {
    const fileName = [version, ...(copy > 1 ? [copy] : []), safeFileName(name)].join('-')
    const pathParts = ['references', `${fileName}.${extension}`]
    const known = await readFile(join(notes, ...pathParts)).catch(ignoreMissing)
    if (!known) return writeTaskNote(notes, pathParts, bytes)
    if (known.equals(bytes)) return join(notes, ...pathParts)
  }
}

function readImage({ name, dataUrl }: ImageAttachment): ReferenceFile {
  const bytes = Buffer.from(dataUrl.replace(/^data:[^,]*,/, ''), 'base64')
  if (bytes.length === 0 || bytes.length > MAX_IMAGE_BYTES) throw new Error(`图片「${name}」为空或超过 6 MB`)
  const image = imageTypeOf(bytes)
  if (!image) throw new Error(`图片「${name}」的格式不受支持，请使用 PNG、JPG、WEBP 或 GIF`)
  return { name, extension: image.extension, bytes }
}

/** Decodes attachments that are neither text nor images. */
export const readFiles = (files: AttachedFile[]): ReferenceFile[] =>
  files.map(({ name, base64 }) => ({
    name,
    extension: /\.([a-z0-9]{1,10})$/i.exec(name)?.[1] ?? 'bin',
    bytes: Buffer.from(base64.slice(base64.indexOf(',') + 1), 'base64'),
  }))

/** Returns the name without its extension and without characters that some systems don't allow. */
function safeFileName(text: string): string {
  const name = text.replace(/\.[^.]*$/, '').replace(/[^\p{L}\p{N}_-]+/gu, '_')
  return name.slice(0, 60) || 'image'
}
