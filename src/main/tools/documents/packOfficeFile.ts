import type { ToolContext } from '../registry/types'
import { runWorker } from '../../base/processes/runWorker'
import type { Workbook } from './sheets/sheet'
import type { Deck } from './slides/prepareDeck'
import type { WordDocument } from './word/file/packWordFile'

export type OfficeJob =
  | { kind: 'word'; document: WordDocument }
  | { kind: 'slides'; document: Deck }
  | { kind: 'workbook'; document: Workbook }

/** Creates an office file on a worker thread, because that needs large libraries and can take seconds. */
export async function packOfficeFile(job: OfficeJob, context?: ToolContext): Promise<Buffer> {
  const { bytes } = await runWorker<{ bytes: Uint8Array }>('officeFile', job, context)
  return Buffer.from(bytes)
}
