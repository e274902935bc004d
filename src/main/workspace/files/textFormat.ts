import { TextDecoder } from 'node:util'
import { isUtf8 } from 'node:buffer'
import { encodeGb18030 } from './encodeGb18030'

/** The encoding of a text file, kept so that an edited text is saved the same way. */
export interface TextFormat {
  encoding: 'UTF-8' | 'UTF-16' | 'UTF-16 BE' | 'GBK'
  /** Whether the file begins with a byte-order mark. */
  hasByteOrderMark: boolean
}

/** The encoding's name as editors show it. */
export const encodingName = ({ encoding, hasByteOrderMark }: TextFormat): string =>
  encoding === 'UTF-8' && hasByteOrderMark ? 'UTF-8 with BOM' : encoding === 'UTF-16' ? 'UTF-16 LE' : encoding

/** The encoding's name for programs that read the file. GB18030 also decodes the characters that GBK lacks. */
export const nameForPrograms = (encoding: string): string => (encoding === 'GBK' ? 'GBK (GB18030)' : encoding)

const BYTE_ORDER_MARK = '\uFEFF'
const UTF8: TextFormat = { encoding: 'UTF-8', hasByteOrderMark: false }
const labels = { 'UTF-8': 'utf-8', 'UTF-16': 'utf-16le', 'UTF-16 BE': 'utf-16be', GBK: 'gb18030' }

/**
 * Decodes a text and removes its byte-order mark. `format` is undefined if the bytes are valid in none of the
 * supported encodings: the text is then incomplete, and saving it would damage the file.
 */
export function decodeText(bytes: Uint8Array): { text: string; format?: TextFormat } {
  const format = formatOf(bytes)
  const text = decoderOf(format).decode(bytes)
  const isWhole = format.encoding === 'UTF-8' ? isUtf8(bytes) : encodeText(text, format).equals(bytes)
  return isWhole ? { text, format } : { text }
}

/** Decodes a text that is only read, never written back. */
export function textOf(bytes: Uint8Array): string {
  return decoderOf(formatOf(bytes)).decode(bytes)
}

/** Returns a decoder for the encoding. It removes the byte-order mark. */
export function decoderOf({ encoding }: TextFormat): TextDecoder {
  return new TextDecoder(labels[encoding])
}

export function encodeText(text: string, { encoding, hasByteOrderMark }: TextFormat = UTF8): Buffer {
  const whole = hasByteOrderMark && !text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK + text : text
  if (encoding === 'GBK') return encodeGb18030(whole)
  if (encoding === 'UTF-8') return Buffer.from(whole)
  const bytes = Buffer.from(whole, 'utf16le')
  return encoding === 'UTF-16' ? bytes : bytes.swap16()
}

/** Detects the encoding. UTF-16 is recognized only by its byte-order mark. */
export function formatOf(bytes: Uint8Array): TextFormat {
  const first = bytes[0]
  const second = bytes[1]
  if (first === 0xff && second === 0xfe) return { encoding: 'UTF-16', hasByteOrderMark: true }
  if (first === 0xfe && second === 0xff) return { encoding: 'UTF-16 BE', hasByteOrderMark: true }
  if (first === 0xef && second === 0xbb && bytes[2] === 0xbf)
    return { encoding: 'UTF-8', hasByteOrderMark: true }
  return isUtf8(bytes) || !isGbk(bytes) ? UTF8 : { encoding: 'GBK', hasByteOrderMark: false }
}

/**
 * Guesses whether a text that isn't valid UTF-8 is GBK. In GBK the byte after a high byte is seldom an ASCII letter;
 * in western encodings it often is. If most characters are valid UTF-8, the text is damaged UTF-8.
 */
function isGbk(text: Uint8Array): boolean {
  const start = text.findIndex((byte) => byte >= 0x80)
  const bytes = text.subarray(start, start + 50_000)
  let sound = 0
  let pairs = 0
  let letters = 0
  for (let at = 0; at < bytes.length; at++) {
    const length = utf8Length(bytes[at]!)
    if (length === 1) continue
    if (length > 1 && bytes.subarray(at + 1, at + length).every((byte) => byte >> 6 === 2)) {
      sound++
      at += length - 1
    } else if (isFourByteCode(bytes, at)) {
      pairs++
      at += 3
    } else if (bytes[++at]! >= 0x80) pairs++
    else letters++
  }
  return pairs > sound && pairs > 3 * letters
}

const isDigit = (byte = 0) => byte >= 0x30 && byte <= 0x39

/** Whether a four-byte GB18030 code begins here (for example an emoji): two high bytes, each followed by a digit. */
function isFourByteCode(bytes: Uint8Array, at: number): boolean {
  return isDigit(bytes[at + 1]) && bytes[at + 2]! > 0x80 && isDigit(bytes[at + 3])
}

/** Returns the length of the UTF-8 character that begins with this byte; 0 if no character does. */
function utf8Length(byte: number): number {
  if (byte < 0x80) return 1
  if (byte < 0xc2 || byte > 0xf4) return 0
  return byte < 0xe0 ? 2 : byte < 0xf0 ? 3 : 4
}
