/*
 * Turns the result of a writing tool call into a description of the file change, with the diff and
 * the backup counts taken from the backup service.
 */
import type { FileChangeInfo } from '../../../shared/agent/work'
import { getBackupService } from '../../tools/files/FileBackupService'
import type { ToolResult } from '../../tools/framework/types'

interface WritingCall {
  taskId: string
  toolName: string
  toolCallId: string
  result: ToolResult
}

/** What a tool call changed in a file, as its backup shows; nothing when it wrote none. */
export async function fileChangeOf(call: WritingCall): Promise<FileChangeInfo | undefined> {
  const { result, taskId, toolName, toolCallId } = call
  // A plain text result has no path or backup to look up, and an object needs both.
  if (typeof result === 'string' || !result.path || !result._backupId) return undefined
  const { path: filePath, _backupId: backupId } = result
  const backups = getBackupService()
  const diff = await backups.getDiff(filePath, backupId)
  // Without a diff there is no change to report, so the backups aren't counted.
  if (!diff) return undefined
  const counts = await backups.getTaskBackupCount(filePath, taskId)
  return {
    filePath,
    toolName,
    toolCallId,
    backupId,
    diff,
    backupCount: counts.total,
    taskBackupCount: counts.task,
    historyBackupCount: counts.history,
    isNewFile: result.created === true,
  }
}
