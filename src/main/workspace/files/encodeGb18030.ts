const UNITS = 0x10000
/** The number of four-byte codes for characters below U+10000; the others have codes of one or two bytes. */
const FOUR_BYTE_UNITS = 39_420
/** The index of the four-byte code of U+10000, the first character that takes two UTF-16 units. */
const FIRST_PAIR = 189_000

let codes: Uint32Array | undefined

/** Encodes a text as GB18030: the GBK of older Chinese programs, with four-byte codes for all other characters. */
export function encodeGb18030(text: string): Buffer {
  codes ??= readCodes()
  const bytes = Buffer.allocUnsafe(text.length * 4)
  let length = 0
  for (let at = 0; at < text.length; at++) {
    const point = text.codePointAt(at)!
    if (point < 0x80) bytes[length++] = point
    else if (point >= UNITS) {
      length = writeFourBytes(bytes, length, FIRST_PAIR + point - UNITS)
      at++
    } else {
      const code = codes[point] || codes[0xfffd]!
      length = code < UNITS ? bytes.writeUInt16BE(code, length) : bytes.writeUInt32BE(code, length)
    }
  }
  return bytes.subarray(0, length)
}

/** Builds the encoding table by decoding every code, because Node can decode GB18030 but not encode it. */
function readCodes(): Uint32Array {
  const decoder = new TextDecoder('gb18030')
  const found = new Uint32Array(UNITS)
  const long = Buffer.allocUnsafe(FOUR_BYTE_UNITS * 4)
  for (let index = 0; index < FOUR_BYTE_UNITS; index++) writeFourBytes(long, index * 4, index)
  const longOnes = decoder.decode(long)
  for (let at = 0; at < longOnes.length; at++) found[longOnes.charCodeAt(at)] = long.readUInt32BE(at * 4)
  // Where two codes stand for one character, the lower code is written last and is used.
  const short: number[] = []
  for (let first = 0xfe; first > 0x80; first--)
    for (let second = 0xfe; second >= 0x40; second--) if (second !== 0x7f) short.push(first, second)
  const shortOnes = decoder.decode(Uint8Array.from(short))
  for (let at = 0; at < shortOnes.length; at++)
    found[shortOnes.charCodeAt(at)] = short[at * 2]! * 256 + short[at * 2 + 1]!
  return found
}

function writeFourBytes(bytes: Buffer, at: number, index: number): number {
  bytes[at] = 0x81 + Math.floor(index / 12_600)
  bytes[at + 1] = 0x30 + (Math.floor(index / 1260) % 10)
  bytes[at + 2] = 0x81 + (Math.floor(index / 10) % 126)
  bytes[at + 3] = 0x30 + (index % 10)
  return at + 4
}
