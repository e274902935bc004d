import { TextDecoder } from 'node:util'
import { isUtf8 } from 'node:buffer'
import { encodeGb18030 } from './encodeGb18030'

/** How a file writes its text: with this another text is written as the file had it. */
export interface TextFormat {
  encoding: 'UTF-8' | 'UTF-16' | 'UTF-16 BE' | 'GBK'
  /** Whether it begins with a byte-order mark. */
  isMarked: boolean
}

/** As editors name it. */
export const encodingName = ({ encoding, isMarked }: TextFormat): string =>
  encoding === 'UTF-8' && isMarked ? 'UTF-8 with BOM' : encoding === 'UTF-16' ? 'UTF-16 LE' : encoding

const MARK = '\uFEFF'
const UTF8: TextFormat = { encoding: 'UTF-8', isMarked: false }
const labels = { 'UTF-8': 'utf-8', 'UTF-16': 'utf-16le', 'UTF-16 BE': 'utf-16be', GBK: 'gb18030' }

/**
 * The text without its byte-order mark. There is no `format` when the bytes are in none of these encodings:
 * the text then shows only a part of them, and writing it back would damage the file.
 */
export function decodeText(bytes: Uint8Array): { text: string; format?: TextFormat } {
  const format = formatOf(bytes)
  const text = decoderOf(format).decode(bytes)
  const isWhole = format.encoding === 'UTF-8' ? isUtf8(bytes) : encodeText(text, format).equals(bytes)
  return isWhole ? { text, format } : { text }
}

/** The same text, for those who only read it. */
export function textOf(bytes: Uint8Array): string {
  return decoderOf(formatOf(bytes)).decode(bytes)
}

/** It leaves out the mark. */
export function decoderOf({ encoding }: TextFormat): TextDecoder {
  return new TextDecoder(labels[encoding])
}

export function encodeText(text: string, { encoding, isMarked }: TextFormat = UTF8): Buffer {
  const whole = isMarked && !text.startsWith(MARK) ? MARK + text : text
  if (encoding === 'GBK') return encodeGb18030(whole)
  if (encoding === 'UTF-8') return Buffer.from(whole)
  const bytes = Buffer.from(whole, 'utf16le')
  return encoding === 'UTF-16' ? bytes : bytes.swap16()
}

/** UTF-16 is known by its mark alone. */
export function formatOf(bytes: Uint8Array): TextFormat {
  const first = bytes[0]
  const second = bytes[1]
  if (first === 0xff && second === 0xfe) return { encoding: 'UTF-16', isMarked: true }
  if (first === 0xfe && second === 0xff) return { encoding: 'UTF-16 BE', isMarked: true }
  if (first === 0xef && second === 0xbb && bytes[2] === 0xbf) return { encoding: 'UTF-8', isMarked: true }
  return isUtf8(bytes) || !isGbk(bytes) ? UTF8 : { encoding: 'GBK', isMarked: false }
}

/**
 * Its characters have two bytes, of which the second is seldom a letter; in western encodings it often is.
 * A text in UTF-8 that is damaged in places still has many characters that are sound there.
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

/** What GBK lacks, such as an emoji: a digit after each of two high bytes. */
function isFourByteCode(bytes: Uint8Array, at: number): boolean {
  return isDigit(bytes[at + 1]) && bytes[at + 2]! > 0x80 && isDigit(bytes[at + 3])
}

/** How many bytes a character has in UTF-8 that begins with this one; 0 when none does. */
function utf8Length(byte: number): number {
  if (byte < 0x80) return 1
  if (byte < 0xc2 || byte > 0xf4) return 0
  return byte < 0xe0 ? 2 : byte < 0xf0 ? 3 : 4
}
