/** The limits of the model services: 5 MB in base64, and this length for each side. */
const MAX_BYTES = 3.7 * 1024 * 1024
const MAX_SIDE = 8000

/** Converts a picture to a format that models accept. Returns undefined when the file isn't a picture. */
export async function readPicture(file: File): Promise<Blob | undefined> {
  const picture = await createImageBitmap(file).catch(() => undefined)
  if (!picture) return undefined
  try {
    const longest = Math.max(picture.width, picture.height)
    const type = typeOf(new Uint8Array(await file.slice(0, 12).arrayBuffer()))
    if (type && file.size <= MAX_BYTES && longest <= MAX_SIDE) return file.slice(0, file.size, type)
    return await redraw(picture, Math.min(1, MAX_SIDE / longest))
  } finally {
    picture.close()
  }
}

/** Detects the image type from the first bytes. File names are often wrong, and services reject a wrong type. */
function typeOf(start: Uint8Array): string | undefined {
  const letters = String.fromCharCode(...start)
  if (letters.startsWith('\x89PNG')) return 'image/png'
  if (letters.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  if (letters.startsWith('GIF8')) return 'image/gif'
  return /^RIFF.{4}WEBP/s.test(letters) ? 'image/webp' : undefined
}

async function redraw(picture: ImageBitmap, scale: number): Promise<Blob> {
  const [width, height] = [picture.width, picture.height].map((side) => Math.max(1, Math.round(side * scale)))
  const canvas = new OffscreenCanvas(width!, height!)
  const context = canvas.getContext('2d')!
  context.fillStyle = 'white' // replaces transparency
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(picture, 0, 0, canvas.width, canvas.height)
  const drawn = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 })
  return drawn.size <= MAX_BYTES ? drawn : redraw(picture, scale * 0.7)
}
