import { extname } from 'node:path'
import { startWorker } from '../../../base/processes/startWorker'
import type { FormatIssue } from './findings'

export interface FileToCheck {
  path: string
  /** The kind of document that is wanted. */
  subType?: string
}

export const isOfficeFile = (path: string): boolean => /^\.(?:docx|xlsx|pptx)$/i.test(extname(path))

/** What an office file that the program has not written itself lacks of one of its kind; above all whether it opens. */
export function checkOfficeFile(file: FileToCheck): Promise<FormatIssue[]> {
  return new Promise((resolve, reject) => {
    const worker = startWorker('officeCheck', file)
    worker.on('message', resolve)
    worker.on('error', reject)
    worker.on('exit', () => resolve([])) // nothing happens when it has answered
  })
}
