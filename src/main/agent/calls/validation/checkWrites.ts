import { checkWrittenFile, type WrittenFile } from './checkWrittenFile'

export interface FailedWrites {
  error: string
  /** Messages for the user. */
  notices: string[]
  /** Whether the last write was undone. */
  isUndone: boolean
}

/**
 * Checks a file after the last write of a batch. Returns undefined if it is valid. If the last write is undone, the one
 * before it is checked, too, although it was already reported as successful.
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
