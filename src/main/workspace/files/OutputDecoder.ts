import { isUtf8 } from 'node:buffer'
import { textOf } from './textFormat'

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

  write(piece: Uint8Array): string {
    const bytes = this.waiting.length > 0 ? Buffer.concat([this.waiting, piece]) : piece
    const lineStart = bytes.lastIndexOf(NEWLINE) + 1
    const lastLine = bytes.subarray(lineStart)
    const whole = lastLine.subarray(0, lastLine.length - cutCharacterLength(lastLine))
    const isReadable = isUtf8(whole) || lastLine.length > MAX_WAITING
    const end = isReadable ? lineStart + whole.length : lineStart
    this.waiting = bytes.subarray(end)
    return decodeLines(bytes.subarray(0, end))
  }

  /** Returns the rest of the text. */
  end(): string {
    const rest = this.waiting
    this.waiting = new Uint8Array()
    return decodeLines(rest)
  }
}

function decodeLines(bytes: Uint8Array): string {
  if (isUtf8(bytes)) return Buffer.from(bytes).toString()
  let text = ''
  for (let start = 0; start < bytes.length;) {
    const end = bytes.indexOf(NEWLINE, start) + 1 || bytes.length
    text += textOf(bytes.subarray(start, end))
    start = end
  }
  return text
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
