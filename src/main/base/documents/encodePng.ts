import { deflateSync } from 'node:zlib'

/** Keeps 16 shades per colour. More would look the same, but make a scanned page several times as large. */
const keptShades = 0xf0

/** Encodes a picture with three bytes per pixel as PNG, in grey if it has no colours. */
export function encodePng(pixels: Uint8Array, width: number, height: number): Buffer {
  const isGrey = !pixels.some((value, at) => at % 3 > 0 && Math.abs(value - pixels[at - (at % 3)]!) > 12)
  const channels = isGrey ? 1 : 3
  const rows = Buffer.alloc(height * (width * channels + 1)) // each row begins with its filter type, 0 for none
  for (let y = 0, at = 0; y < height; y++) {
    at++
    for (let x = 0; x < width * channels; x++) {
      const shade = pixels[y * width * 3 + x * (3 / channels)]! & keptShades
      rows[at++] = shade | (shade >> 4)
    }
  }
  const head = Buffer.alloc(13)
  head.writeUInt32BE(width, 0)
  head.writeUInt32BE(height, 4)
  head.set([8, isGrey ? 0 : 2], 8)
  const signature = Buffer.from('89504e470d0a1a0a', 'hex')
  return Buffer.concat([signature, chunk('IHDR', head), chunk('IDAT', deflateSync(rows)), chunk('IEND')])
}

function chunk(name: string, content: Buffer = Buffer.alloc(0)): Buffer {
  const length = Buffer.alloc(4)
  length.writeUInt32BE(content.length)
  const body = Buffer.concat([Buffer.from(name, 'latin1'), content])
  const check = Buffer.alloc(4)
  check.writeUInt32BE(checksumOf(body))
  return Buffer.concat([length, body, check])
}

const table = Uint32Array.from({ length: 256 }, (_, byte) => {
  let value = byte
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? 0xedb88320 ^ (value >>> 1) : value >>> 1
  return value >>> 0
})

/** Computes the CRC-32, which older versions of Node don't provide. */
function checksumOf(bytes: Buffer): number {
  let value = 0xffffffff
  for (const byte of bytes) value = table[(value ^ byte) & 0xff]! ^ (value >>> 8)
  return (value ^ 0xffffffff) >>> 0
}
