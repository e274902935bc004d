import { lstat, readFile, stat } from 'node:fs/promises'
import { ignoreMissing } from '../../base/files/fileEntry'
import { type CheckPlace, withOpened } from '../../base/files/openChecked'
import { requireFile } from './requireFile'
import type { TextEncoding } from '../../../shared/text/encodings'
import { decodeAs } from './chosenEncoding'
import { decodeText, encodingName } from './textFormat'

const largestFile = 50_000_000

/** `undecodable` means that some bytes couldn't be decoded, so saving `content` would damage the file. */
interface FileText {
  content: string
  encoding?: string
  undecodable?: true
}

/** Reads a text file for the editor, in the encoding that the user has chosen or in the one that it seems to have. */
export async function readText(path: string, chosen?: TextEncoding): Promise<FileText> {
  const found = await stat(path)
  if (!found.isFile()) throw new Error(`不是文件：${path}`) // a device or pipe may have no end
  if (found.size > largestFile)
    throw new Error(`文件过大，无法打开（${Math.round(found.size / 1_000_000)} MB）`)
  const bytes = await readFile(path)
  const inChosen = chosen && decodeAs(bytes, chosen)
  if (inChosen !== undefined) return { content: inChosen, encoding: chosen }
  const { text, format } = decodeText(bytes)
  return format ? { content: text, encoding: encodingName(format) } : { content: text, undecodable: true }
}

/** Returns a file's content; undefined if the file doesn't exist. */
export async function readBytes(path: string, checkPlace?: CheckPlace): Promise<Buffer | undefined> {
  if (!(await lstat(path).catch(ignoreMissing))) return undefined
  await requireFile(path)
  return withOpened(path, checkPlace, (file) => file.readFile())
}
