/** What the services take at most: 5 MB in base64, and no longer side. */
const MOST_BYTES = 3.7 * 1024 * 1024
const LONGEST_SIDE = 8000

/** A picture in a form that models take, or nothing for what is none. */
export async function readPicture(file: File): Promise<Blob | undefined> {
  const picture = await createImageBitmap(file).catch(() => undefined)
  if (!picture) return undefined
  try {
    const longest = Math.max(picture.width, picture.height)
    const type = typeOf(new Uint8Array(await file.slice(0, 12).arrayBuffer()))
    if (type && file.size <= MOST_BYTES && longest <= LONGEST_SIDE) return file.slice(0, file.size, type)
    return await redraw(picture, Math.min(1, LONGEST_SIDE / longest))
  } finally {
    picture.close()
  }
}

/** Names often tell another type than the file has, and services refuse it then. */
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
  context.fillStyle = 'white' // behind what is transparent
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(picture, 0, 0, canvas.width, canvas.height)
  const drawn = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.9 })
  return drawn.size <= MOST_BYTES ? drawn : redraw(picture, scale * 0.7)
}
