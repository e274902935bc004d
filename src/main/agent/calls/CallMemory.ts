import { isFolder } from '../../base/files/fileEntry'
import { type Snapshots, taskFileCache } from '../memory/taskFileCache'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { ProjectChecks } from './validation/ProjectChecks'

/**
 * Data that the tool loop keeps between batches of calls. Unless a field says otherwise, only `executeToolCalls`
 * changes it.
 */
export interface CallMemory {
  /** Snapshots of the files that were read or written. This map is shared with the conversation's cache. */
  fileReadCache: Snapshots
  /** The related files that were shown. */
  shownRelatedFiles: Set<string>
  /** The number of consecutive failed edits for each file. */
  failedEdits: Map<string, number>
  /** The working directory that the task's last `cd` has set. */
  currentCwd?: string
  projectChecks: ProjectChecks
}

export async function startCallMemory(
  conversationId: string,
  /** The calls of earlier runs of the loop in this task. */
  records: readonly ToolExecutionRecord[] = [],
): Promise<CallMemory> {
  return {
    currentCwd: lastFolder(records),
    projectChecks: new ProjectChecks(),
    fileReadCache: await taskFileCache.get(conversationId),
    shownRelatedFiles: new Set(),
    failedEdits: new Map(),
  }
}

/** Returns the working directory for the task's next call, or undefined if it is the workspace. */
export function lastFolder(records: readonly ToolExecutionRecord[]): string | undefined {
  return records.findLast(({ finalCwd }) => finalCwd !== undefined && isFolder(finalCwd))?.finalCwd
}
