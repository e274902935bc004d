import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { keepLatest } from '../../../shared/keepLatest'
import { startWorker } from '../processes/startWorker'

/** What the thread gets that reads a document: the file's bytes, unless it lies at its name. */
export interface DocumentToRead {
  name: string
  bytes?: Uint8Array
}

/** What it answers. */
export type DocumentText = { text: string } | { problem: string }

/** The thread holds the whole document. */
const largestFile = 100_000_000

/** Less than a tool may take: whoever asked for it is told why. */
const longestReading = 80_000

/** A long document is read page after page, and an attached one again with each further question. */
const latest = new Map<string, Promise<string>>()
const mostKept = 5

/** The text of an office or PDF file, as Markdown. */
export async function readDocument(path: string): Promise<string> {
  const { size, mtimeMs } = await stat(path)
  if (size > largestFile) throw new Error(`文件过大（${Math.round(size / 1e6)} MB），不能读出文字：${path}`)
  return readOnce(`${path} ${size} ${mtimeMs}`, { name: path })
}

/** The same of a file that lies nowhere. */
export const readDocumentBytes = (name: string, bytes: Uint8Array): Promise<string> =>
  readOnce(`${name} ${createHash('sha256').update(bytes).digest('hex')}`, { name, bytes })

function readOnce(key: string, document: DocumentToRead): Promise<string> {
  const text = latest.get(key) ?? readInThread(document)
  keepLatest(latest, key, text, mostKept)
  text.catch(() => latest.delete(key))
  return text
}

function readInThread(document: DocumentToRead): Promise<string> {
  return new Promise((resolve, reject) => {
    const fail = (problem: string) => reject(new Error(`${problem}：${document.name}`))
    const worker = startWorker('documentText', document)
    const timer = setTimeout(() => {
      fail('文件太复杂，没有读完')
      void worker.terminate()
    }, longestReading)
    worker.on('message', (answer: DocumentText) => {
      if ('text' in answer) resolve(answer.text)
      else fail(answer.problem)
    })
    worker.on('error', (error: NodeJS.ErrnoException) =>
      error.code === 'ERR_WORKER_OUT_OF_MEMORY' ? fail('文件太大，读不出文字') : reject(error),
    )
    worker.on('exit', () => {
      clearTimeout(timer)
      fail('读不出这份文件') // nothing happens when it has answered
    })
  })
}
