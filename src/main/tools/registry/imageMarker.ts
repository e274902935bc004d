/** A larger image is not shown to models. */
export const MAX_IMAGE_BYTES = 6_291_456

const marker = /\[\[\s*image\s*:\s*([^[\]\r\n]+?)\s*\]\]/g

/** In a tool's answer this asks for the image to be shown to the model with its next request. */
export function imageMarker(path: string): string {
  return `[[image:${path.replace(/[%[\]]/g, encodeURIComponent)}]]`
}

/** The paths in a text's markers. */
export function markedPaths(text: string): string[] {
  return Array.from(text.matchAll(marker), ([, path = '']) =>
    path.replace(/%(?:25|5B|5D)/g, decodeURIComponent),
  )
}

/** How the images that models take begin. */
const imageTypes = [
  { mimeType: 'image/png', extension: 'png', start: /^\x89PNG/ },
  { mimeType: 'image/jpeg', extension: 'jpg', start: /^\xff\xd8\xff/ },
  { mimeType: 'image/webp', extension: 'webp', start: /^RIFF.{4}WEBP/s },
  { mimeType: 'image/gif', extension: 'gif', start: /^GIF8/ },
]

/** Told by its bytes: services turn away the whole request for one that isn't what its name says. */
export function imageTypeOf(bytes: Buffer) {
  const head = bytes.toString('latin1', 0, 12)
  return imageTypes.find(({ start }) => start.test(head))
}
