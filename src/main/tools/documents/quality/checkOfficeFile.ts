import { stat } from 'node:fs/promises'
import { extname } from 'node:path'
import { startWorker } from '../../../base/processes/startWorker'
import { existedBefore } from '../../../workspace/history/FileBackupService'
import type { FormatIssue } from './findings'

export interface FileToCheck {
  path: string
  /** The kind of document that is wanted. */
  subType?: string
  /** It is not new, and its looks are its owner's: it only has to open. */
  wasThere?: boolean
}

export const isOfficeFile = (path: string): boolean => /^\.(?:docx|xlsx|pptx)$/i.test(extname(path))

/** What an office file that the program has not written itself lacks of one of its kind; above all whether it opens. */
export async function checkOfficeFile(file: FileToCheck): Promise<FormatIssue[]> {
  const wasThere = file.wasThere ?? (await isOlder(file.path))
  return check({ ...file, wasThere })
}

/** Longer than a command may take: a file that was only moved keeps its time. */
const longestAgo = 900_000

async function isOlder(path: string): Promise<boolean> {
  const { mtimeMs } = await stat(path)
  return Date.now() - mtimeMs > longestAgo || (await existedBefore(path))
}

function check(file: FileToCheck): Promise<FormatIssue[]> {
  return new Promise((resolve, reject) => {
    const worker = startWorker('officeCheck', file)
    worker.on('message', resolve)
    worker.on('error', reject)
    worker.on('exit', () => resolve([])) // nothing happens when it has answered
  })
}
