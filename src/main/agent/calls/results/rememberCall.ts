import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { isWholeText } from '../../../../shared/text/isWholeText'
import { readText } from '../../../workspace/files/readText'
import { type FileReadSnapshot, getFileMtimeMs, taskFileCache } from '../../memory/taskFileCache'
import type { CallSurroundings, PreparedCall } from '../PreparedCall'
import type { CallOutcome } from '../runCall'

const READ_CACHE_MAX_CHARS = 1_000_000

/** Brings up to date what the run knows of its calls, of the files and of the folder. */
export async function rememberCall(
  call: PreparedCall,
  { result, readTimes }: CallOutcome,
  record: ToolExecutionRecord,
  { memory, task }: CallSurroundings,
): Promise<void> {
  const { success, finalCwd } = record
  const { writes, deletes } = call.effects
  memory.currentCwd = finalCwd ?? memory.currentCwd
  if (!success && !record.changedFiles) return
  const keep = (path: string, snapshot: FileReadSnapshot) => {
    memory.fileReadCache.delete(path) // the latest stand last
    memory.fileReadCache.set(path, snapshot)
    taskFileCache.set(task.conversationId, path, snapshot) // the same map, kept small
  }
  for (const [path, mtimeMs] of readTimes) {
    const snapshot = await snapshotOf(path)
    if (snapshot?.mtimeMs !== mtimeMs) continue // it has changed since it was shown
    keep(path, { ...snapshot, content: snapshot.content || wholeTextIn(result, call) })
  }
  for (const path of [...writes, ...deletes]) {
    memory.failedEdits.delete(path)
    const snapshot = await snapshotOf(path)
    if (snapshot) keep(path, snapshot)
    else memory.fileReadCache.delete(path)
  }
}

/**
 * Nothing for a folder, nor for a file that is no longer there. Of a very long one its beginning is kept, and of one that
 * is no text, such as a Word file, nothing that the model could take for its content.
 */
async function snapshotOf(path: string): Promise<FileReadSnapshot | undefined> {
  const mtimeMs = await getFileMtimeMs(path)
  const text = await readText(path).catch(() => undefined)
  if (mtimeMs === null || !text) return undefined
  return { content: isWholeText(text) ? text.content.slice(0, READ_CACHE_MAX_CHARS) : '', mtimeMs }
}

/** What the model was shown of a document, unless it was only a part. */
function wholeTextIn(result: CallOutcome['result'], { tool }: PreparedCall): string {
  if (!tool?.showsFiles || typeof result !== 'object') return ''
  const { content, startLine, endLine, totalLines } = result
  return typeof content === 'string' && startLine === 1 && endLine === totalLines ? content : ''
}
