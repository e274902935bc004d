const UNITS = 0x10000
/** Codes of four bytes stand in one order for the characters that no two bytes stand for. */
const FOUR_BYTE_UNITS = 39_420
/** Where in that order those begin that take two units of a text. */
const FIRST_PAIR = 189_000

let codes: Uint32Array | undefined

/** The text in the encoding of older Chinese programs: GBK, with four bytes for what that lacks. */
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

/** Node reads the encoding but doesn't write it: the table is what it reads, turned round. */
function readCodes(): Uint32Array {
  const decoder = new TextDecoder('gb18030')
  const found = new Uint32Array(UNITS)
  const long = Buffer.allocUnsafe(FOUR_BYTE_UNITS * 4)
  for (let index = 0; index < FOUR_BYTE_UNITS; index++) writeFourBytes(long, index * 4, index)
  const longOnes = decoder.decode(long)
  for (let at = 0; at < longOnes.length; at++) found[longOnes.charCodeAt(at)] = long.readUInt32BE(at * 4)
  // Where two codes stand for one character, the lower one comes last and counts.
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
