import { runWorker } from '../../../base/processes/runWorker'
import type { TextReplacement } from './replaceShownText'

export interface DocumentToEdit {
  path: string
  bytes: Uint8Array
  replacement: TextReplacement
  /** The name to put on tracked changes. */
  author: string
}

interface Edited {
  bytes: Uint8Array
  replaced: number
  /** What the model should know about the change. */
  note?: string
}

export type EditedDocument = Edited | { problem: string }

/** Whether `editDocument` supports the file type. */
export const isEditableDocument = (path: string): boolean =>
  /\.(?:docx|docm|pptx|pptm|xlsx|xlsm)$/i.test(path)

/** Replaces text in an office file on a worker thread. Everything else in the file stays unchanged. */
export async function editDocument(document: DocumentToEdit, signal?: AbortSignal): Promise<Edited> {
  const edited = await runWorker<EditedDocument>('documentEdit', document, { signal })
  if ('problem' in edited) throw new Error(edited.problem)
  return edited
}
