import type { FileHandle } from 'node:fs/promises'
import { type CheckPlace, withOpened } from '../../base/files/openChecked'
import { decodeText, decoderOf, formatOf, type TextFormat } from './textFormat'

const LINE_FEED = 10

interface LineRange {
  totalLines: number
  /** The requested lines with their line ends; shorter than `length` if they exceed `maxLength`. */
  content: string
  /** The number of characters in all requested lines. */
  length: number
  /** The encoding of the lines; undefined if some bytes couldn't be decoded. */
  encoding?: TextFormat['encoding']
}

interface RangeOptions {
  path: string
  start: number
  count: number
  maxLength: number
  signal?: AbortSignal
  checkPlace?: CheckPlace
}

/** Reads `count` lines beginning with line `start`. The file is streamed, since a log may be larger than the memory. */
export async function readLineRange(options: RangeOptions): Promise<LineRange> {
  return withOpened(options.path, options.checkPlace, (file) => readFrom(file, options))
}

async function readFrom(file: FileHandle, options: RangeOptions): Promise<LineRange> {
  const { path, start, count, maxLength, signal } = options
  const first = await file.read(Buffer.alloc(2), 0, 2, 0)
  const format = formatOf(first.buffer.subarray(0, first.bytesRead))
  // UTF-16 has no single byte for a line end, so it is converted to UTF-8 first.
  const utf16 = format.encoding.startsWith('UTF-16') ? decoderOf(format) : undefined
  const parts: Buffer[] = []
  let length = 0
  let line = 1
  let endsInLine = false
  const stream = file.createReadStream({ highWaterMark: 1 << 20, start: 0, autoClose: false, signal })
  for await (const piece of stream as AsyncIterable<Buffer>) {
    const chunk = utf16 ? Buffer.from(utf16.decode(piece, { stream: true })) : piece
    if (chunk.includes(0)) throw new Error(`不是文本文件：${path}`)
    let from = line >= start ? 0 : -1
    let to = line < start + count ? chunk.length : 0
    for (let at = chunk.indexOf(LINE_FEED); at >= 0; at = chunk.indexOf(LINE_FEED, at + 1)) {
      line++
      if (line === start) from = at + 1
      if (line === start + count) to = at + 1
    }
    endsInLine = chunk.at(-1) !== LINE_FEED
    if (from < 0 || from >= to) continue
    const part = chunk.subarray(from, to)
    length += countCharacters(part)
    if (length <= maxLength) parts.push(part)
  }
  const read = decodeText(Buffer.concat(parts))
  return {
    totalLines: endsInLine ? line : line - 1,
    content: read.text,
    length,
    encoding: utf16 ? format.encoding : read.format?.encoding,
  }
}

/** Counts the characters of a UTF-8 text: every byte except continuation bytes. */
function countCharacters(bytes: Buffer): number {
  let count = 0
  for (let index = 0; index < bytes.length; index++) if ((bytes[index]! & 0xc0) !== 0x80) count++
  return count
}
