import { createHash } from 'node:crypto'
import { resolve } from 'node:path'

/** The maximum size of images that are sent to models. */
export const MAX_IMAGE_BYTES = 6_291_456

const marker = /\[\[\s*image\s*:\s*([^[\]\r\n]+?)\s*\]\]/g

/** The digests of the images that tools have shown, by their paths. */
const shown = new Map<string, string>()

/**
 * Returns a marker for a tool's result. The image at that path is attached to the next request to the model, but only if it
 * still has the content that the tool has checked: a command could replace it by a link to a file outside.
 */
export function imageMarker(path: string, bytes: Uint8Array): string {
  shown.set(resolve(path), digestOf(bytes))
  return `[[image:${path.replace(/[%[\]]/g, encodeURIComponent)}]]`
}

export const digestOf = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex')

/** Returns the digest of the image that a tool has shown. */
export const shownDigest = (path: string): string | undefined => shown.get(path)

/** Returns the paths of all image markers in a text. */
export function markedPaths(text: string): string[] {
  return Array.from(text.matchAll(marker), ([, path = '']) =>
    path.replace(/%(?:25|5B|5D)/g, decodeURIComponent),
  )
}

/** The image types that models accept, and the bytes that their files begin with. */
const imageTypes = [
  { mimeType: 'image/png', extension: 'png', start: /^\x89PNG/ },
  { mimeType: 'image/jpeg', extension: 'jpg', start: /^\xff\xd8\xff/ },
  { mimeType: 'image/webp', extension: 'webp', start: /^RIFF.{4}WEBP/s },
  { mimeType: 'image/gif', extension: 'gif', start: /^GIF8/ },
]

/**
 * Detects an image's type by its content, because services reject the whole request if the declared type is wrong.
 */
export function imageTypeOf(bytes: Buffer) {
  const head = bytes.toString('latin1', 0, 12)
  return imageTypes.find(({ start }) => start.test(head))
}
