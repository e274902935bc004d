import { isFolder } from '../../base/files/fileEntry'
import { type Snapshots, taskFileCache } from '../memory/taskFileCache'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import type { ToolArgs } from '../../tools/registry/types'
import { ProjectChecks } from './validation/ProjectChecks'

/** A call that ran; `signature` is the JSON text of its arguments. */
export interface RecentToolCall {
  name: string
  /** The round, from 0. */
  iteration: number
  success: boolean
  isLook?: true
  signature: string
  args: ToolArgs
}

/** What a run of the tool loop remembers of its calls from one batch to the next. Where nothing else is said, only `executeToolCalls` changes it. */
export interface CallMemory {
  /** One line for each call that failed. */
  errorHistory: string[]
  /** The last ones, the newest at the end. */
  recentToolCalls: RecentToolCall[]
  /** A hint on repetitions was given and no call has run since; the loop sets it. */
  stuckReported: boolean
  /** What the agent has read or written; the map of the conversation itself. */
  fileReadCache: Snapshots
  /** The calls that only looked for something, until something changes. */
  executedToolKeys: Set<string>
  /** What they found, unless it was very long. */
  exploreCache: Map<string, string>
  /** When the files that it was shown unasked had last changed by then. */
  shownRelatives: Map<string, number>
  /** How often a file was read from its beginning, as it stands. */
  readCountByTarget: Map<string, { count: number; mtimeMs: number }>
  /** What was wrong with the last edits that failed, and the round in which each first did. */
  recentEditFailures: { sig: string; iteration: number }[]
  /** How many edits of a file have failed since one succeeded. */
  fileEditFailCount: Map<string, number>
  /** The folder that the last `cd` of the task has set. */
  currentCwd?: string
  /** Batches in a row in which something failed; one that went well makes up for one. */
  consecutiveErrors: number
  projectChecks: ProjectChecks
}

export async function startCallMemory(
  conversationId: string,
  /** The calls of the task's earlier runs. */
  records: readonly ToolExecutionRecord[] = [],
): Promise<CallMemory> {
  return {
    currentCwd: lastFolder(records),
    errorHistory: [],
    consecutiveErrors: 0,
    projectChecks: new ProjectChecks(),
    recentToolCalls: [],
    stuckReported: false,
    fileReadCache: await taskFileCache.get(conversationId),
    executedToolKeys: new Set(),
    exploreCache: new Map(),
    shownRelatives: new Map(),
    readCountByTarget: new Map(),
    recentEditFailures: [],
    fileEditFailCount: new Map(),
  }
}

/** The folder in which the task's next call starts; nothing while that is the workspace. */
export function lastFolder(records: readonly ToolExecutionRecord[]): string | undefined {
  return records.findLast(({ finalCwd }) => finalCwd !== undefined && isFolder(finalCwd))?.finalCwd
}

/** To be called when results leave the conversation: whoever no longer sees them may ask for them again. */
export function forgetShownResults(memory: CallMemory): void {
  memory.readCountByTarget.clear()
  memory.executedToolKeys.clear()
  memory.exploreCache.clear()
  memory.shownRelatives.clear()
}
