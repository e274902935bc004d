import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { readText } from '../../workspace/files/readText'
import { type FileReadSnapshot, getFileMtimeMs } from './taskFileCache'

/** Whether a file contains changes by others that the model hasn't seen. */
export async function isChangedByOthers(
  path: string,
  seen: FileReadSnapshot,
  records: readonly ToolExecutionRecord[],
): Promise<boolean> {
  if (seen.hasUnseenChanges) return true
  const mtimeMs = await getFileMtimeMs(path)
  if (seen.mtimeMs === mtimeMs) return false
  const lastOwn = records.findLast(({ changedFiles }) => changedFiles?.includes(path))
  if (lastOwn && (mtimeMs === null || mtimeMs <= lastOwn.timestamp + lastOwn.duration)) return false
  // Undoing a rejected edit updates the file's time, but not its content.
  return !seen.content || (await readText(path).catch(() => undefined))?.content !== seen.content
}
