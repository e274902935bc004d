import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import { keepLatest } from '../../../shared/keepLatest'
import { type CheckPlace, withOpened } from '../files/openChecked'
import { runWorker } from '../processes/runWorker'

/**
 * What to return of a document: only its text, or its text with formulas in place of their results. Otherwise it is
 * the text with all formulas, comments and tracked changes.
 */
export type DocumentView = 'text' | 'formulas'

/** The document for the worker: its bytes, or only a path to read. */
export interface DocumentToRead {
  name: string
  bytes?: Uint8Array
  view?: DocumentView
}

/** The result of the worker. */
export type DocumentText = { text: string } | { problem: string }

/** Larger files are refused, because the worker holds the whole document in memory. */
const largestFile = 100_000_000

/** Shorter than a tool's time limit, so that the caller receives the reason. */
export const longestReading = 80_000

/** The texts read last: a long document is read page by page, and an attached one again with each question. */
const latest = new Map<string, Promise<string>>()
const mostKept = 5

/** Returns the content of an office or PDF file that a tool has checked. */
export const documentBytes = (path: string, checkPlace?: CheckPlace): Promise<Buffer> =>
  withOpened(path, checkPlace, async (file) => {
    requireReadable(path, (await file.stat()).size)
    return file.readFile()
  })

function requireReadable(path: string, size: number): void {
  if (size > largestFile) throw new Error(`文件过大（${Math.round(size / 1e6)} MB），不能读出文字：${path}`)
}

/** Returns the text of an office or PDF file as Markdown. */
export async function readDocument(path: string, view?: DocumentView): Promise<string> {
  const { size, mtimeMs } = await stat(path)
  requireReadable(path, size)
  return readOnce(`${path} ${size} ${mtimeMs}`, { name: path, view })
}

/** Returns the text of a document that isn't stored in a file. `name` tells its format. */
export const readDocumentBytes = (name: string, bytes: Uint8Array, view?: DocumentView): Promise<string> =>
  readOnce(`${name} ${createHash('sha256').update(bytes).digest('hex')}`, { name, bytes, view })

function readOnce(version: string, document: DocumentToRead): Promise<string> {
  const key = `${version} ${document.view}`
  const text = latest.get(key) ?? readInThread(document)
  keepLatest(latest, key, text, mostKept)
  text.catch(() => latest.delete(key))
  return text
}

async function readInThread(document: DocumentToRead): Promise<string> {
  const signal = AbortSignal.timeout(longestReading)
  const answer = await runWorker<DocumentText>('documentText', document, { signal }).catch(problemOf)
  if ('problem' in answer) throw new Error(`${answer.problem}：${document.name}`)
  return answer.text
}

function problemOf(error: NodeJS.ErrnoException): DocumentText {
  if (error.name === 'TimeoutError') return { problem: '文件太复杂，没有读完' }
  if (error.code === 'ERR_WORKER_OUT_OF_MEMORY') return { problem: '文件太大，读不出文字' }
  throw error
}
