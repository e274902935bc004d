import { isUtf8 } from 'node:buffer'
import { createReadStream } from 'node:fs'

const LINE_FEED = 10

interface LineRange {
  totalLines: number
  /** The lines asked for, as the file has them, with their line ends. */
  content: string
  /** How long they are, also when that is more than `content` holds. */
  length: number
  /** In which older files of Chinese programs are written; "unknown" can be read only in part. */
  encoding: 'UTF-8' | 'GBK' | 'unknown'
}

/** Reads `count` lines from line `start` on, piece by piece: a log may be larger than the memory. */
export async function readLineRange(options: {
  path: string
  start: number
  count: number
  maxLength: number
  signal?: AbortSignal
}): Promise<LineRange> {
  const { path, start, count, maxLength, signal } = options
  const parts: Buffer[] = []
  let length = 0
  let line = 1
  let endsInLine = false
  for await (const chunk of createReadStream(path, {
    highWaterMark: 1 << 20,
    signal,
  }) as AsyncIterable<Buffer>) {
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
  const bytes = Buffer.concat(parts)
  const encoding = isUtf8(bytes) ? 'UTF-8' : isGbk(bytes) ? 'GBK' : 'unknown'
  return {
    totalLines: endsInLine ? line : line - 1,
    content: new TextDecoder(encoding === 'GBK' ? 'gb18030' : 'utf-8').decode(bytes),
    length,
    encoding,
  }
}

/** Its characters have two bytes, of which the second is seldom a letter; in other encodings it often is. */
function isGbk(bytes: Buffer): boolean {
  const pairs = bytes.toString('latin1').match(/[\x81-\xfe][^]/g) ?? []
  return pairs.filter((pair) => pair[1]! >= '\x80').length > 0.75 * pairs.length
}

/** Every byte but those that continue a character. */
function countCharacters(bytes: Buffer): number {
  let count = 0
  for (let index = 0; index < bytes.length; index++) if ((bytes[index]! & 0xc0) !== 0x80) count++
  return count
}
