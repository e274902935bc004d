export type WorkStatus = 'pending' | 'running' | 'done' | 'failed'

/** One unit of delivery that a goal was analysed into. */
export interface Requirement {
  title: string
  description: string
  priority: 'high' | 'medium' | 'low'
  /** Positions of earlier requirements in the list, from 0. */
  dependencies: number[]
  status: WorkStatus
  steps?: { action: string; verification?: string; targetFiles?: string[] }[]
  /** Why it is left open. */
  reason?: string
  /** What the user has to give or decide before it can be done. */
  need?: string
}

export interface PlanStep {
  description: string
  status: WorkStatus
  actions?: string[]
  verification?: string
  targetFiles?: string[]
  reason?: string
}

export interface ToolExecutionRecord {
  name: string
  args: Record<string, unknown>
  result: string
  success: boolean
  /** Milliseconds. */
  duration: number
  timestamp: number
  /** The folder from which the next calls go on, after a command. */
  finalCwd?: string
  /** The path outside the task's folders because of which the call was refused. */
  refusedPath?: string
  /** The call has run, but the sandbox has kept it from that path. */
  isBlocked?: boolean
  /** Files of the user that the call has written or deleted. */
  changedFiles?: string[]
  /** Those of them that a command has made anew. */
  addedFiles?: string[]
  /** The finished file that it has made, such as a Word document. */
  document?: string
  /** It has changed, made and run nothing: it only wanted to see something. */
  isLook?: true
  /** Set when the call was to change something and did not. */
  missed?: MissedChange
  /** The user was asked and did not agree. */
  isDeclined?: true
  /** The file's text before the call; null when there was no file. */
  beforeContent?: string | null
}

/** A change that was called for and never came about, nor yet anything in its place. */
export interface MissedChange {
  /** Only these files make up for it. */
  files?: string[]
  /** Only a document does. */
  isDocument?: true
}

/** What a project has to judge a change of it. `task_complete` can name those that the user doesn't want run. */
export const projectChecks = ['build', 'lint', 'test'] as const
export type ProjectCheck = (typeof projectChecks)[number]

export interface GateResult {
  ok: boolean
  detail: string
  /** What the user should know of it at the end, though it stops nothing. */
  note?: string
  /** The project that it looked at, and how many calls the task had made by then: it holds until something changes. */
  folder?: string
  calls?: number
  /** What it found fault with in the project as that was before the task. */
  before?: string
  /** The model hears of it once and then has the last word: an old failure, or a matter of style. */
  isMinor?: true
  /** All that it found was wrong before the task already. */
  isOld?: true
  /** What each of them answered, where the task has changed several projects. */
  projects?: GateResult[]
}

export interface GeneratedFile {
  path: string
  name: string
  type: string
  changeType: 'added' | 'modified'
  addedLines?: number
  removedLines?: number
  docSummary?: string
}

/** A file's text before and after one write. */
export interface BackupDiff {
  original: string
  modified: string
  /** How many lines were left out before and after, which are the same in both. */
  linesBefore?: number
  linesAfter?: number
  /** How many lines changed, also where the texts are too long to be shown; absent for what is no text. */
  added?: number
  removed?: number
}

export interface FileChangeInfo {
  filePath: string
  toolName: string
  toolCallId: string
  backupId: string
  diff: BackupDiff
  backupCount: number
  taskBackupCount: number
  historyBackupCount: number
  isNewFile: boolean
  /** There is none any more. */
  isDeletedFile?: true
  /** How much of a deleted file is still held for its undo. */
  heldBytes?: number
  /** Where the file lay before a command moved it. */
  movedFrom?: string
  /** Another task's command was running too, and may have made the change. */
  isShared?: true
  /** The program had been closed by force before it: perhaps the user made it. */
  isLater?: true
}

/** A tool call that waits for the user. */
export interface PendingToolApproval {
  approvalId: string
  toolCallId: string
  taskId: string
  toolName: string
  /** JSON text, unless the arguments were a text already. */
  args: string
  /** What it would do to the user's things, in one sentence. */
  reason: string
  /** The files and folders that go, as the user knows them. */
  deletes?: string[]
  /** All that it would do can be brought back. */
  isUndoable?: boolean
  /** It reads or sends something, and destroys nothing. */
  losesNothing?: boolean
  /** What will run or go, whole. */
  subject: string
  /** Where it runs; absent for what runs nothing. */
  folder?: string
  isDestructive: boolean
  askedAt: number
}
