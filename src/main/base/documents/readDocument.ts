import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { keepLatest } from '../../../shared/keepLatest'
import { startWorker } from '../processes/startWorker'

/** The document for the worker: its bytes, or only a path to read. */
export interface DocumentToRead {
  name: string
  bytes?: Uint8Array
}

/** The result of the worker. */
export type DocumentText = { text: string } | { problem: string }

/** Larger files are refused, because the worker holds the whole document in memory. */
const largestFile = 100_000_000

/** Shorter than a tool's time limit, so that the caller receives the reason. */
const longestReading = 80_000

/** The texts read last: a long document is read page by page, and an attached one again with each question. */
const latest = new Map<string, Promise<string>>()
const mostKept = 5

/** Returns the text of an office or PDF file as Markdown. */
export async function readDocument(path: string): Promise<string> {
  const { size, mtimeMs } = await stat(path)
  if (size > largestFile) throw new Error(`文件过大（${Math.round(size / 1e6)} MB），不能读出文字：${path}`)
  return readOnce(`${path} ${size} ${mtimeMs}`, { name: path })
}

/** Returns the text of a document that isn't stored in a file. `name` tells its format. */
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
      fail('读不出这份文件') // has no effect if the worker has sent a result
    })
  })
}
