/** The maximum size of images that are sent to models. */
export const MAX_IMAGE_BYTES = 6_291_456

const marker = /\[\[\s*image\s*:\s*([^[\]\r\n]+?)\s*\]\]/g

/** Returns a marker for a tool's result. The image at that path is attached to the next request to the model. */
export function imageMarker(path: string): string {
  return `[[image:${path.replace(/[%[\]]/g, encodeURIComponent)}]]`
}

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
