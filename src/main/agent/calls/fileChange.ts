import type { StreamingManager } from '../task/stream/StreamingManager'
import { getBackupService } from '../../workspace/history/FileBackupService'
import type { ToolResult } from '../../tools/registry/types'

interface WritingCall {
  taskId: string
  toolName: string
  toolCallId: string
  result: ToolResult
}

/** Tells the page what a tool call changed in a file, as its backup shows; nothing when it wrote none. */
export async function tellFileChange(stream: StreamingManager, call: WritingCall): Promise<void> {
  const { result, taskId, toolName, toolCallId } = call
  if (typeof result === 'string' || result.success === false || !result.path || !result._backupId) return
  const { path: filePath, _backupId: backupId } = result
  const backups = getBackupService()
  const [diff, counts] = await Promise.all([
    backups.getDiff(filePath, backupId),
    backups.getTaskBackupCount(filePath, taskId).catch(() => undefined), // the file's folder has gone
  ])
  if (!diff || !counts) return
  stream.emitFileChange({
    filePath,
    toolName,
    toolCallId,
    backupId,
    diff,
    backupCount: counts.total,
    taskBackupCount: counts.task,
    historyBackupCount: counts.history,
    isNewFile: result.created === true,
  })
}
