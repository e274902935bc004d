import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { getBackupService } from '../../../workspace/history/FileBackupService'
import { pageTaskId } from '../../task/runningTasks'

/**
 * Returns the contents that the changed files had before the task: null if the file didn't exist, undefined if the
 * content is unknown.
 */
export async function textsBefore(
  records: readonly ToolExecutionRecord[],
  taskId: string,
): Promise<Map<string, string | null | undefined>> {
  const texts = new Map<string, string | null | undefined>()
  for (const { changedFiles = [], addedFiles = [], beforeContent } of records)
    for (const path of changedFiles) {
      if (texts.has(path)) continue
      const isTold = beforeContent !== undefined && changedFiles.length === 1
      const before = isTold ? beforeContent : await backedUpText(path, taskId)
      texts.set(path, addedFiles.includes(path) ? null : before)
    }
  return texts
}

async function backedUpText(path: string, taskId: string): Promise<string | null | undefined> {
  const change = await getBackupService().getTaskDiff(path, pageTaskId(taskId))
  return change?.isNewFile ? null : change?.original
}
