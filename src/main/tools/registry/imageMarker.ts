import { extname } from 'node:path'

/** In a tool's answer this asks for the image to be shown to the model with its next request. */
export function imageMarker(path: string): string {
  return `[[image:${path}]]`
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
