import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { isWholeText } from '../../../../shared/text/isWholeText'
import { readText } from '../../../workspace/files/readText'
import { type FileReadSnapshot, getFileMtimeMs, taskFileCache } from '../../memory/taskFileCache'
import type { CallEnvironment, PreparedCall } from '../PreparedCall'
import type { CallOutcome } from '../runCall'

const READ_CACHE_MAX_CHARS = 1_000_000

/** Updates the working directory, the file snapshots and the counts of failed edits after a call. */
export async function rememberCall(
  call: PreparedCall,
  { result, readTimes, hadUnseenChanges }: CallOutcome,
  record: ToolExecutionRecord,
  { memory, task }: CallEnvironment,
): Promise<void> {
  const { success, finalCwd } = record
  const { writes, deletes } = call.effects
  memory.currentCwd = finalCwd ?? memory.currentCwd
  if (!success && !record.changedFiles) return
  const keep = (path: string, snapshot: FileReadSnapshot) => {
    memory.fileReadCache.delete(path) // keeps the latest entry last
    memory.fileReadCache.set(path, snapshot)
    taskFileCache.set(task.conversationId, path, snapshot) // this also removes the oldest entries
  }
  for (const [path, mtimeMs] of readTimes) {
    const snapshot = await snapshotOf(path)
    if (snapshot?.mtimeMs !== mtimeMs) continue // the file has changed since it was read
    keep(path, { ...snapshot, content: snapshot.content || wholeTextIn(result, call) })
  }
  for (const path of [...writes, ...deletes]) {
    memory.failedEdits.delete(path)
    const snapshot = await snapshotOf(path)
    const hasUnseenChanges = hadUnseenChanges && !call.tool?.replacesFiles
    if (snapshot) keep(path, { ...snapshot, ...(hasUnseenChanges && { hasUnseenChanges }) })
    else memory.fileReadCache.delete(path)
  }
}

/**
 * Returns a snapshot of a file. Undefined for folders and missing files. The content is limited in length, and empty if
 * the file isn't text.
 */
async function snapshotOf(path: string): Promise<FileReadSnapshot | undefined> {
  const mtimeMs = await getFileMtimeMs(path)
  const text = await readText(path).catch(() => undefined)
  if (mtimeMs === null || !text) return undefined
  return { content: isWholeText(text) ? text.content.slice(0, READ_CACHE_MAX_CHARS) : '', mtimeMs }
}

/** Returns the text of a document if the model has read all of it. */
function wholeTextIn(result: CallOutcome['result'], { tool }: PreparedCall): string {
  if (!tool?.showsFiles || typeof result !== 'object') return ''
  const { content, startLine, endLine, totalLines } = result
  return typeof content === 'string' && startLine === 1 && endLine === totalLines ? content : ''
}
