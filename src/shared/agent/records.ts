import type { MissedChange, PlanStep, Requirement } from './work'

/** A snapshot from which a task can be resumed. The page keeps it in the record store. */
export interface TaskCheckpoint {
  taskId: string
  conversationId: string
  goal: string
  workspacePath: string
  /** Folders outside the workspace in which the task may work. */
  allowedPaths?: string[]
  plan: PlanStep[]
  requirements: Requirement[]
  /** Whether the user hasn't agreed to the requirements yet. */
  awaitsApproval?: boolean
  currentRequirementIndex: number
  toolExecutions: StoredToolExecution[]
  /** The team's roles that haven't ended. The first one continues from this state. Absent for a single agent. */
  roleIds?: readonly string[]
  savedAt: number
}

/** The stored part of a `ToolExecutionRecord`. */
export interface StoredToolExecution {
  name: string
  /** JSON text. */
  args: string
  result: string
  success: boolean
  timestamp?: number
  finalCwd?: string
  changedFiles?: string[]
  addedFiles?: string[]
  movedFiles?: string[]
  changeIds?: string[]
  /** Null when the call created the file. */
  beforeContent?: null
  documents?: string[]
  refusedPath?: string
  ran?: 'seen' | 'partly'
  isLook?: true
  missed?: MissedChange
  isDeclined?: true
  unanswered?: { deletes: string[] }
}

export interface TrajectorySummary {
  taskId: string
  startedAt: number
  updatedAt: number
  eventCount: number
  sizeBytes: number
}
