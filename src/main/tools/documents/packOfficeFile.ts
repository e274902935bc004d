import { startWorker } from '../../base/processes/startWorker'
import type { ToolContext } from '../registry/types'
import type { Deck } from './slides/prepareDeck'
import type { Workbook } from './sheets/sheet'
import type { WordDocument } from './word/file/packWordFile'

export type OfficeJob =
  | { kind: 'word'; document: WordDocument }
  | { kind: 'slides'; document: Deck }
  | { kind: 'workbook'; document: Workbook }

export type OfficeWorkerMessage = { progress: string } | { bytes: Uint8Array }

/** Creates an office file on a worker thread, because that needs large libraries and can take seconds. */
export function packOfficeFile(job: OfficeJob, { onProgress, signal }: ToolContext = {}): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted()
    const worker = startWorker('officeFile', job)
    const stop = () => {
      void worker.terminate()
      reject(signal!.reason as Error)
    }
    signal?.addEventListener('abort', stop, { once: true })
    worker.on('message', (news: OfficeWorkerMessage) => {
      if ('progress' in news) onProgress?.(news.progress)
      else resolve(Buffer.from(news.bytes))
    })
    worker.on('error', reject)
    worker.on('exit', (code) => {
      signal?.removeEventListener('abort', stop)
      reject(new Error(`文档生成意外中断（${code}），请重试`)) // no effect if the promise is already settled
    })
  })
}
