import { isFolder } from '../../base/files/fileEntry'
import { type Snapshots, taskFileCache } from '../memory/taskFileCache'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { ProjectChecks } from './validation/ProjectChecks'

/** What a run of the tool loop remembers of its calls from one batch to the next. Where nothing else is said, only `executeToolCalls` changes it. */
export interface CallMemory {
  /** What the agent has read or written; the map of the conversation itself. */
  fileReadCache: Snapshots
  /** When the files that it was shown unasked had last changed by then. */
  shownRelatives: Map<string, number>
  /** How many edits of a file have failed since one succeeded. */
  failedEdits: Map<string, number>
  /** The folder that the last `cd` of the task has set. */
  currentCwd?: string
  projectChecks: ProjectChecks
}

export async function startCallMemory(
  conversationId: string,
  /** The calls of the task's earlier runs. */
  records: readonly ToolExecutionRecord[] = [],
): Promise<CallMemory> {
  return {
    currentCwd: lastFolder(records),
    projectChecks: new ProjectChecks(),
    fileReadCache: await taskFileCache.get(conversationId),
    shownRelatives: new Map(),
    failedEdits: new Map(),
  }
}

/** The folder in which the task's next call starts; nothing while that is the workspace. */
export function lastFolder(records: readonly ToolExecutionRecord[]): string | undefined {
  return records.findLast(({ finalCwd }) => finalCwd !== undefined && isFolder(finalCwd))?.finalCwd
}
