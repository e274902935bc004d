/*
 * Turns one document into text in a worker thread. The extension picks a reader, whose module is
 * loaded only then, and readText checks the bytes before it calls that reader. What readText
 * throws goes to problemOf, so the parent receives one message with either the text or a problem.
 */
import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { isZipPackage } from './isZipPackage'
import { unpacksTooLarge } from './unpacksTooLarge'
import type { DocumentText, DocumentToRead, DocumentView } from './readDocument'

const readers: Record<string, () => Promise<(bytes: Uint8Array, view?: DocumentView) => Promise<string>>> = {
  doc: async () => (await import('./readWord')).readWord,
  ppt: async () => (await import('./readSlides')).readSlides,
  xls: async () => (await import('./readWorkbook')).readWorkbook,
  ods: async () => (await import('./readWorkbook')).readWorkbook,
  pdf: async () => (await import('./readPdf')).readPdf,
}

/** The maximum length in characters. A small file may unpack to more text than fits into memory. */
const longestText = 50_000_000

const { name, view, bytes = new Uint8Array(await readFile(name)) } = workerData as DocumentToRead
const extension = extname(name).slice(1).toLowerCase()
/**
 * The first three letters are enough, so docx shares a reader with doc, and xlsx with xls.
 */
const read = await readers[extension.slice(0, 3)]!()
/** Whether a modern office file is encrypted. A password puts it into a container of the older format. */
const isSealed = extension.length > 3 && Buffer.from(bytes.subarray(0, 4)).toString('hex') === 'd0cf11e0'
parentPort!.postMessage(await readText().catch(problemOf))

async function readText(): Promise<DocumentText> {
  const isPackage = await isZipPackage(bytes)
  // Only longer extensions such as docx must be zip packages. An ods file skips this check, but
  // not the next.
  if (extension.length > 3 && !isSealed && !isPackage) throw new Error('不是 Office 文件')
  if (isPackage && (await unpacksTooLarge(bytes))) return { problem: '文件解压后太大，读不出文字' }
  const text = await read(bytes, view)
  return text.length > longestText ? { problem: '文件里的文字太多，不能一次读出' } : { text }
}

async function problemOf({ name: kind, message }: Error): Promise<DocumentText> {
  // Tested first, because a sealed file is no zip package and would otherwise be reported as
  // damaged.
  if (isSealed || kind === 'PasswordException' || /password/i.test(message))
    return { problem: '文件有密码，请先去掉密码' }
  if (extension.length > 3 && (await isZipPackage(bytes)))
    return { problem: `读不出文件中的内容（${message}）` }
  return { problem: `文件已损坏，或不是它的名称所说的格式（${message}）` }
}
