import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import type { DocumentText, DocumentToRead } from './readDocument'

const readers: Record<string, () => Promise<(bytes: Uint8Array) => Promise<string>>> = {
  '.docx': async () => (await import('./readWord')).readWord,
  '.pptx': async () => (await import('./readSlides')).readSlides,
  '.xlsx': async () => (await import('./readWorkbook')).readWorkbook,
  '.pdf': async () => (await import('./readPdf')).readPdf,
}

/** In characters. A small file may unpack to more than the program can hold. */
const longestText = 50_000_000

const { name, bytes = new Uint8Array(await readFile(name)) } = workerData as DocumentToRead
const read = await readers[extname(name).toLowerCase().replace(/m$/, 'x')]!()
/** An office file with a password lies in a container of the former kind. */
const isSealed = Buffer.from(bytes.subarray(0, 4)).toString('hex') === 'd0cf11e0'
parentPort!.postMessage(await read(bytes).then(answerWith, problemOf))

function answerWith(text: string): DocumentText {
  return text.length > longestText ? { problem: '文件里的文字太多，不能一次读出' } : { text }
}

function problemOf({ name: kind, message }: Error): DocumentText {
  const isLocked = isSealed || kind === 'PasswordException'
  return {
    problem: isLocked ? '文件有密码，请先去掉密码' : `文件已损坏，或不是它的名称所说的格式（${message}）`,
  }
}
