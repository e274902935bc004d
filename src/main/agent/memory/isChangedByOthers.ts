import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { readText } from '../../workspace/files/readText'
import { type FileReadSnapshot, getFileMtimeMs } from './taskFileCache'

/** Whether a file holds something else than the agent last saw in it, though none of its own calls has changed it since. */
export async function isChangedByOthers(
  path: string,
  seen: FileReadSnapshot,
  records: readonly ToolExecutionRecord[],
): Promise<boolean> {
  const mtimeMs = await getFileMtimeMs(path)
  if (seen.mtimeMs === mtimeMs) return false
  const lastOwn = records.findLast(({ changedFiles }) => changedFiles?.includes(path))
  if (lastOwn && (mtimeMs === null || mtimeMs <= lastOwn.timestamp + lastOwn.duration)) return false
  // A rejected edit was taken back, which gives the file a new date.
  return !seen.content || (await readText(path).catch(() => undefined))?.content !== seen.content
}
