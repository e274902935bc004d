import { isUtf8 } from 'node:buffer'
import { lstat, readFile, stat } from 'node:fs/promises'
import { ignoreAbsent } from '../../base/files/fileEntry'

const BYTE_ORDER_MARK = '\uFEFF'
/** Everything else would stand still while a bigger one is changed. */
const MAX_CHANGED_BYTES = 5_000_000

/** What a file holds; undefined when there is none. */
export async function readBytes(path: string): Promise<Buffer | undefined> {
  if (!(await lstat(path).catch(ignoreAbsent))) return undefined
  await requireFile(path)
  return readFile(path)
}

/** The same for a file that a tool is about to change. */
export async function readForChange(path: string): Promise<Buffer | undefined> {
  const size = (await stat(path).catch(ignoreAbsent))?.size ?? 0
  if (size <= MAX_CHANGED_BYTES) return readBytes(path)
  throw new Error(`文件过大（${Math.round(size / 1e6)} MB），文件工具不修改它：${path}\n请用 shell-exec 处理`)
}

/** Reading a pipe or a device could wait for ever. */
export async function requireFile(path: string): Promise<void> {
  const found = await stat(path).catch(ignoreAbsent)
  if (!found) throw new Error(`链接指向的文件不存在：${path}`)
  if (found.isDirectory()) throw new Error(`${path} 是目录，不是文件`)
  if (!found.isFile()) throw new Error(`不是普通文件：${path}`)
}

export async function requireFolder(path: string): Promise<void> {
  const found = await stat(path).catch(ignoreAbsent)
  if (!found) throw new Error(`目录不存在：${path}`)
  if (!found.isDirectory()) throw new Error(`${path} 是文件，不是目录`)
}

/** The text without its byte-order mark. Anything that is not text would be damaged by an edit, so it is refused. */
export function decodeText(bytes: Buffer, path: string): string {
  if (bytes.includes(0)) throw new Error(`不是文本文件：${path}`)
  if (!isUtf8(bytes)) throw new Error(`文件不是 UTF-8 编码，修改会损坏它：${path}`)
  return withoutMark(bytes.toString('utf8'))
}

/** The text as bytes, with a byte-order mark when the file had one. */
export function encodeText(text: string, before: Buffer | undefined): Buffer {
  const marked = before?.subarray(0, 3).toString('utf8') === BYTE_ORDER_MARK
  return Buffer.from(marked ? BYTE_ORDER_MARK + withoutMark(text) : text, 'utf8')
}

function withoutMark(text: string): string {
  return text.startsWith(BYTE_ORDER_MARK) ? text.slice(1) : text
}
