import { extname } from 'node:path'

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

/** The images that models take. */
const imageTypes = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['webp', 'image/webp'],
  ['gif', 'image/gif'],
])

export function imageMimeFromPath(path: string): string | undefined {
  return imageTypes.get(extname(path).slice(1).toLowerCase())
}

export function imageExtensionOf(mimeType: string): string | undefined {
  return [...imageTypes].find(([, type]) => type === mimeType.toLowerCase())?.[0]
}
