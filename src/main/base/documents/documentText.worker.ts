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

const { name, bytes = new Uint8Array(await readFile(name)) } = workerData as DocumentToRead
const read = await readers[extname(name).toLowerCase().replace(/m$/, 'x')]!()
/** An office file with a password lies in a container of the former kind. */
const isSealed = Buffer.from(bytes.subarray(0, 4)).toString('hex') === 'd0cf11e0'
parentPort!.postMessage(await read(bytes).then((text): DocumentText => ({ text }), problemOf))

function problemOf({ name: kind, message }: Error): DocumentText {
  const isLocked = isSealed || kind === 'PasswordException'
  return {
    problem: isLocked ? '文件有密码，请先去掉密码' : `文件已损坏，或不是它的名称所说的格式（${message}）`,
  }
}
