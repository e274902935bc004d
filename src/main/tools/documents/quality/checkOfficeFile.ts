import { stat } from 'node:fs/promises'
import { extname } from 'node:path'
import { existedBefore } from '../../../workspace/history/FileBackupService'
import { runWorker } from '../../../base/processes/runWorker'
import type { FormatIssue } from './findings'

export interface FileToCheck {
  path: string
  /** The expected type of document, such as a report. */
  subType?: string
  /** Whether the file existed before the task. Then its formatting isn't graded, only whether it opens. */
  existedBeforeTask?: boolean
}

export const isOfficeFile = (path: string): boolean => /^\.(?:docx|xlsx|pptx)$/i.test(extname(path))

/**
 * Checks an office file that another program has written: whether it opens, and whether a new one meets the standard
 * of its type.
 */
export async function checkOfficeFile(file: FileToCheck): Promise<FormatIssue[]> {
  const existedBeforeTask = file.existedBeforeTask ?? (await isOlder(file.path))
  return runWorker<FormatIssue[]>('officeCheck', { ...file, existedBeforeTask } satisfies FileToCheck)
}

/**
 * Files modified longer ago than this existed before the running command. A moved file keeps its modification time.
 */
const maxCommandMs = 900_000

async function isOlder(path: string): Promise<boolean> {
  const { mtimeMs } = await stat(path)
  return Date.now() - mtimeMs > maxCommandMs || (await existedBefore(path))
}
