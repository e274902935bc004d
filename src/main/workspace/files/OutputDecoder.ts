import { isUtf8 } from 'node:buffer'
import { decoderOf, formatOf, type TextFormat } from './textFormat'

const NEWLINE = 0x0a
/** A longer line is decoded in pieces. */
const MAX_WAITING = 65_536

/**
 * Decodes the output of a program piece by piece. Each line can be UTF-8 or GBK, because programs such as `git diff`
 * and `head` print the lines of files unchanged.
 */
export class OutputDecoder {
  /** The start of a line that isn't valid UTF-8 so far. */
  private waiting: Uint8Array = new Uint8Array()
  /** The encoding of the lines that aren't UTF-8, once it has been recognized. */
  private otherFormat: TextFormat | undefined

  write(piece: Uint8Array): string {
    const bytes = this.waiting.length > 0 ? Buffer.concat([this.waiting, piece]) : piece
    const lineStart = bytes.lastIndexOf(NEWLINE) + 1
    const lastLine = bytes.subarray(lineStart)
    const whole = lastLine.subarray(0, lastLine.length - cutCharacterLength(lastLine))
    const isReadable = isUtf8(whole) || lastLine.length > MAX_WAITING
    const end = isReadable ? lineStart + whole.length : lineStart
    this.waiting = bytes.subarray(end)
    return this.decodeLines(bytes.subarray(0, end))
  }

  /** Returns the rest of the text. */
  end(): string {
    const rest = this.waiting
    this.waiting = new Uint8Array()
    return this.decodeLines(rest)
  }

  private decodeLines(bytes: Uint8Array): string {
    if (isUtf8(bytes)) return Buffer.from(bytes).toString()
    const lines = linesOf(bytes)
    // A single line can be too short to recognize GBK.
    const format = formatOf(Buffer.concat(lines.filter((line) => !isUtf8(line))))
    if (format.encoding === 'GBK') this.otherFormat = format
    const decoder = decoderOf(this.otherFormat ?? format)
    return lines.map((line) => (isUtf8(line) ? Buffer.from(line).toString() : decoder.decode(line))).join('')
  }
}

function linesOf(bytes: Uint8Array): Uint8Array[] {
  const lines: Uint8Array[] = []
  for (let start = 0; start < bytes.length;) {
    const end = bytes.indexOf(NEWLINE, start) + 1 || bytes.length
    lines.push(bytes.subarray(start, end))
    start = end
  }
  return lines
}

/** Returns how many bytes at the end belong to a UTF-8 character whose other bytes are missing. */
function cutCharacterLength(bytes: Uint8Array): number {
  for (let length = 1; length <= 3 && length <= bytes.length; length++) {
    const byte = bytes[bytes.length - length]!
    if (byte < 0x80) return 0
    if (byte >= 0xc0) return length < (byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : 2) ? length : 0
  }
  return 0
}
