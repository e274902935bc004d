import { lstat, readFile, stat } from 'node:fs/promises'
import { ignoreAbsent } from '../../base/files/fileEntry'
import { requireFile } from './requireFile'
import { decodeText, encodingName } from './textFormat'

const largestFile = 50_000_000

/** `undecodable`: the text shows only a part of the bytes, and saving it would destroy the file. */
interface FileText {
  content: string
  encoding?: string
  undecodable?: true
}

/** A file's text as it is shown to the user. */
export async function readText(path: string): Promise<FileText> {
  const found = await stat(path)
  if (!found.isFile()) throw new Error(`不是文件：${path}`) // a device or pipe may have no end
  if (found.size > largestFile)
    throw new Error(`文件过大，无法打开（${Math.round(found.size / 1_000_000)} MB）`)
  const { text, format } = decodeText(await readFile(path))
  return format ? { content: text, encoding: encodingName(format) } : { content: text, undecodable: true }
}

/** What a file holds; undefined when there is none. */
export async function readBytes(path: string): Promise<Buffer | undefined> {
  if (!(await lstat(path).catch(ignoreAbsent))) return undefined
  await requireFile(path)
  return readFile(path)
}
