export type ImageType = 'png' | 'jpg' | 'gif' | 'bmp'

interface Size {
  width: number
  height: number
}

/** Returns the size in pixels from an image's header, or undefined if the data isn't an image of that type. */
export function imageSize(data: Buffer, type: ImageType): Size | undefined {
  const size = data.length >= 26 ? readers[type](data) : undefined
  return size && size.width > 0 && size.height > 0 ? size : undefined
}

const readers: Record<ImageType, (data: Buffer) => Size | undefined> = {
  png: (data) =>
    data.readUInt32BE(0) === 0x89504e47
      ? { width: data.readUInt32BE(16), height: data.readUInt32BE(20) }
      : undefined,
  gif: (data) =>
    data.toString('latin1', 0, 4) === 'GIF8'
      ? { width: data.readUInt16LE(6), height: data.readUInt16LE(8) }
      : undefined,
  bmp: (data) =>
    data.toString('latin1', 0, 2) === 'BM'
      ? { width: data.readInt32LE(18), height: Math.abs(data.readInt32LE(22)) }
      : undefined,
  jpg: jpegSize,
}

/** Reads the size from the frame segment of a JPEG file. */
function jpegSize(data: Buffer): Size | undefined {
  if (data.readUInt16BE(0) !== 0xffd8) return undefined
  let at = 2
  while (at + 9 < data.length && data[at] === 0xff) {
    const marker = data[at + 1]!
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (isFrame) return { width: data.readUInt16BE(at + 7), height: data.readUInt16BE(at + 5) }
    at += 2 + data.readUInt16BE(at + 2)
  }
  return undefined
}

/** The image types that Word and PowerPoint support, by their names in data URIs. */
const dataTypes: Record<string, ImageType> = { png: 'png', jpeg: 'jpg', gif: 'gif', bmp: 'bmp' }

/**
 * Parses a data URI that `readPicture` has returned. `width` is set only if the picture is shown at another width
 * than its own.
 */
export function parsePictureUri(uri: string): { type: ImageType; data: Buffer; width?: number } {
  const [, name = '', width, base64 = ''] = /^data:image\/(\w+);(?:width=(\d+);)?base64,(.+)$/.exec(uri) ?? []
  return {
    type: dataTypes[name]!,
    data: Buffer.from(base64, 'base64'),
    ...(width && { width: Number(width) }),
  }
}

export function sizeOfPictureUri(uri: string): Size {
  const { type, data } = parsePictureUri(uri)
  return imageSize(data, type)!
}
