import { access, readFile, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { realPathOf } from '../../base/files/paths'
import { fileQueue } from '../../base/processes/KeyedQueue'
import { writeWhole } from '../../base/files/writeWhole'

const strict = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })
const largestFile = 50_000_000

/** `undecodable`: the bytes are not UTF-8, and saving this text would destroy the file. */
interface FileText {
  content: string
  undecodable?: true
}

export async function readText(path: string): Promise<FileText> {
  const found = await stat(path)
  if (!found.isFile()) throw new Error(`不是文件：${path}`) // a device or pipe may have no end
  if (found.size > largestFile)
    throw new Error(`文件过大，无法打开（${Math.round(found.size / 1_000_000)} MB）`)
  return decodeText(await readFile(path))
}

/** The last of several writes to one file counts, and none mixes with another. */
export function writeText(path: string, text: string): Promise<void> {
  const file = realPathOf(path)
  return fileQueue.run(file, async () => {
    await access(dirname(file)) // a folder that has gone stays gone
    await writeWhole(file, Buffer.from(text))
  })
}

export function decodeText(bytes: Uint8Array): FileText {
  try {
    return { content: strict.decode(bytes) }
  } catch {
    return { content: new TextDecoder().decode(bytes), undecodable: true }
  }
}
