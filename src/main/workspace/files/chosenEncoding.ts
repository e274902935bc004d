import { TextDecoder } from 'node:util'
import type { TextEncoding } from '../../../shared/text/encodings'
import { decoderOf, encodeText, type TextFormat } from './textFormat'

const unicode: Partial<Record<TextEncoding, TextFormat>> = {
  'UTF-8': { encoding: 'UTF-8', hasByteOrderMark: false },
  'UTF-8 with BOM': { encoding: 'UTF-8', hasByteOrderMark: true },
  'UTF-16 LE': { encoding: 'UTF-16', hasByteOrderMark: true },
  'UTF-16 BE': { encoding: 'UTF-16 BE', hasByteOrderMark: true },
}

/** Returns a text that the user wants to read in this encoding; undefined if some bytes mean nothing in it. */
export function decodeAs(bytes: Buffer, encoding: TextEncoding): string | undefined {
  if (bytes.length === 0) return ''
  const format = unicode[encoding]
  const text = format ? decoderOf(format).decode(bytes) : decodeTable(bytes, tableOf(encoding))
  const isWhole = text !== undefined && encodingProblem(text, encoding) === undefined
  return isWhole && encodeAs(text, encoding, bytes).equals(bytes) ? text : undefined
}

/**
 * Encodes a text. Throws an error that names the characters which the encoding lacks. If the text replaces that of a
 * file in the same encoding which has no byte-order mark, it gets none either.
 */
export function encodeAs(text: string, encoding: TextEncoding, replaced?: Buffer): Buffer {
  const format = unicode[encoding]
  if (format) {
    const mark = format.hasByteOrderMark ? encodeText('', format) : undefined
    const hasNone = mark && replaced?.length && !replaced.subarray(0, mark.length).equals(mark)
    return encodeText(text, format).subarray(hasNone ? mark.length : 0)
  }
  const problem = encodingProblem(text, encoding)
  if (problem) throw new Error(problem)
  const { codes } = tableOf(encoding)
  const bytes = Buffer.allocUnsafe(text.length * 2)
  let length = 0
  for (const character of text) {
    const code = codes.get(character)!
    if (code > 0xff) bytes[length++] = code >> 8
    bytes[length++] = code & 0xff
  }
  return bytes.subarray(0, length)
}

const mostNamed = 10

function encodingProblem(text: string, encoding: TextEncoding): string | undefined {
  if (unicode[encoding]) return undefined
  const { codes } = tableOf(encoding)
  const missing = new Set<string>()
  for (const character of text) if (!codes.has(character)) missing.add(character)
  if (missing.size === 0) return undefined
  const named = [...missing].slice(0, mostNamed).join(' ')
  const others = missing.size > mostNamed ? ` 等 ${missing.size} 个字符` : ''
  return `${encoding} 里没有这些字符：${named}${others}`
}

/** The characters of an encoding whose codes have one or two bytes. */
interface Table {
  codes: Map<string, number>
  characters: Map<number, string>
}

interface Layout {
  label: string
  /** The first bytes of codes with two bytes. Where two codes mean the same character, the first one listed is written. */
  leads: [from: number, to: number][]
  /** The lowest second byte. */
  trail: number
}

const layouts: Partial<Record<TextEncoding, Layout>> = {
  GBK: { label: 'gbk', leads: [[0x81, 0xfe]], trail: 0x40 },
  'GB 2312': { label: 'gbk', leads: [[0xa1, 0xf7]], trail: 0xa1 },
  Big5: {
    label: 'big5',
    leads: [
      [0xa3, 0xf8], // among these are the usual codes of 十 and 卅
      [0xa1, 0xa2],
      [0xf9, 0xf9],
      [0x81, 0xa0],
      [0xfa, 0xfe],
    ],
    trail: 0x40,
  },
  'Shift JIS': {
    label: 'shift_jis',
    leads: [
      [0x81, 0x9f],
      [0xe0, 0xea],
      [0xfa, 0xfc],
      [0xeb, 0xf9],
    ],
    trail: 0x40,
  },
}

/** The characters of Windows 1252 from 0x80 to 0x9F. Node 20 decodes them wrongly. */
const windowsCharacters = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ'

const tables = new Map<TextEncoding, Table>()

function tableOf(encoding: TextEncoding): Table {
  const table = tables.get(encoding) ?? readTable(encoding)
  tables.set(encoding, table)
  return table
}

/** Builds the table by decoding every code, because Node can decode these encodings but not encode them. */
function readTable(encoding: TextEncoding): Table {
  const table: Table = { codes: new Map(), characters: new Map() }
  const add = (code: number, character: string) => {
    table.characters.set(code, character)
    if (!table.codes.has(character)) table.codes.set(character, code)
  }
  const layout = layouts[encoding]
  if (!layout) {
    for (let byte = 0; byte < 256; byte++) {
      const special = encoding === 'Windows 1252' ? windowsCharacters[byte - 0x80] : undefined
      add(byte, special ?? String.fromCharCode(byte))
    }
    return table
  }
  const codes: number[] = []
  for (let byte = 0; byte < 256; byte++) if (byte !== lineEnd) codes.push(byte)
  for (const [from, to] of layout.leads)
    for (let lead = from; lead <= to; lead++)
      for (let trail = layout.trail; trail <= 0xfe; trail++) codes.push(lead * 256 + trail)
  const bytes = codes.flatMap((code) => (code > 0xff ? [code >> 8, code & 0xff, lineEnd] : [code, lineEnd]))
  const texts = new TextDecoder(layout.label).decode(Uint8Array.from(bytes)).split('\n')
  add(lineEnd, '\n')
  codes.forEach((code, at) => {
    const text = code < 0x80 ? String.fromCharCode(code) : texts[at]! // Node swaps some control characters
    if (text !== '\uFFFD' && [...text].length === 1) add(code, text)
  })
  return table
}

/** Separates the codes while they are decoded. No code with two bytes contains it. */
const lineEnd = 0x0a

function decodeTable(bytes: Buffer, { characters }: Table): string | undefined {
  let text = ''
  for (let at = 0; at < bytes.length; at++) {
    const byte = bytes[at]!
    const single = characters.get(byte)
    const character = single ?? characters.get(byte * 256 + bytes[++at]!)
    if (character === undefined) return undefined
    text += character
  }
  return text
}
