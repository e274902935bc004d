import { type Snapshots, taskFileCache } from '../memory/taskFileCache'
import type { ToolArgs } from '../../tools/registry/types'

/** A call that ran; `signature` is the JSON text of its arguments. */
export interface RecentToolCall {
  name: string
  /** The round, from 0. */
  iteration: number
  success: boolean
  signature: string
  args: ToolArgs
}

/** What a run of the tool loop remembers of its calls from one batch to the next. Only `executeToolCalls` changes it, where nothing else is said. */
export interface ToolLoopState {
  /** One line for each call that failed. */
  errorHistory: string[]
  /** The last ones, the newest at the end. */
  recentToolCalls: RecentToolCall[]
  /** A hint on repetitions was given and no call has run since; the loop sets it. */
  stuckReported: boolean
  /** What the agent has read or written; the map of the conversation itself. */
  fileReadCache: Snapshots
  /** Where the last command has ended. */
  currentCwd?: string
}

export async function startToolLoopState(conversationId: string): Promise<ToolLoopState> {
  return {
    errorHistory: [],
    recentToolCalls: [],
    stuckReported: false,
    fileReadCache: await taskFileCache.get(conversationId),
  }
}
