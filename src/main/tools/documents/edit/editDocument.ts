import { startWorker } from '../../../base/processes/startWorker'
import type { TextReplacement } from './replaceShownText'

export interface DocumentToEdit {
  path: string
  bytes: Uint8Array
  replacement: TextReplacement
}

export type EditedDocument = { bytes: Uint8Array; replaced: number } | { problem: string }

/** Whether `editDocument` supports the file type. */
export const isEditableDocument = (path: string): boolean =>
  /\.(?:docx|docm|pptx|pptm|xlsx|xlsm)$/i.test(path)

/** Replaces text in an office file on a worker thread. Everything else in the file stays unchanged. */
export function editDocument(
  document: DocumentToEdit,
  signal?: AbortSignal,
): Promise<{ bytes: Uint8Array; replaced: number }> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted()
    const worker = startWorker('documentEdit', document)
    const stop = () => {
      void worker.terminate()
      reject(signal!.reason as Error)
    }
    signal?.addEventListener('abort', stop, { once: true })
    worker.on('message', (edited: EditedDocument) => {
      if ('problem' in edited) reject(new Error(edited.problem))
      else resolve(edited)
    })
    worker.on('error', reject)
    worker.on('exit', () => {
      signal?.removeEventListener('abort', stop)
      reject(new Error('文件没有改成，请重试')) // no effect if the promise is already settled
    })
  })
}
