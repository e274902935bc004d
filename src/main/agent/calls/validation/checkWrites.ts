import { checkWrittenFile, type WrittenFile } from './checkWrittenFile'

export interface FailedWrites {
  error: string
  /** For the user. */
  notices: string[]
  /** The file is as it was before the last write. */
  isUndone: boolean
}

/**
 * Checks a file after the last write of a batch; nothing when it is sound. Once that one is undone, what is left is
 * judged by the write before it, which had been called a success.
 */
export async function checkWrites(writes: WrittenFile[]): Promise<FailedWrites | undefined> {
  const errors: string[] = []
  const notices: string[] = []
  let isUndone = false
  for (const write of writes.toReversed()) {
    const verdict = await checkWrittenFile(write)
    if (!verdict) break
    errors.push(verdict.error)
    notices.push(verdict.notice)
    isUndone ||= verdict.rolledBack
    if (!verdict.rolledBack) break
  }
  return errors.length > 0 ? { error: errors.join('\n'), notices, isUndone } : undefined
}
