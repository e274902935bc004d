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

const mimeOfExtension: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
}

/** Null for anything but the images that models take. */
export function imageMimeFromPath(path: string): string | null {
  return mimeOfExtension[extname(path).toLowerCase()] ?? null
}
