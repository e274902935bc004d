export type WorkStatus = 'pending' | 'running' | 'done' | 'failed'

/** One of the deliverables into which a goal is split. */
export interface Requirement {
  title: string
  description: string
  priority: 'high' | 'medium' | 'low'
  /** Positions of earlier requirements in the list, from 0. */
  dependencies: number[]
  status: WorkStatus
  steps?: { action: string; verification?: string }[]
  /** The files that the plan says will be written, relative to the workspace. */
  targetFiles?: string[]
  /** Those of them that were never written, although the model has called the requirement complete. */
  missingFiles?: string[]
  /** Why the requirement hasn't been completed. */
  reason?: string
  /** What the user has to provide or decide before the work can continue. */
  need?: string
}

export interface PlanStep {
  description: string
  status: WorkStatus
  verification?: string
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
  /** The working directory after a command; the next calls start there. */
  finalCwd?: string
  /** The path outside the task's folders that made the program refuse the call. */
  refusedPath?: string
  /** The call ran, but the sandbox denied access to `refusedPath`. */
  isBlocked?: boolean
  /** The user's files that the call has written or deleted. */
  changedFiles?: string[]
  /** Those of `changedFiles` that a command has created. */
  addedFiles?: string[]
  /** Those of `changedFiles` to which a command has moved a file of the user. */
  movedFiles?: string[]
  /** The ids of these changes in the history of files. */
  changeIds?: string[]
  /**
   * The call ran a command, code or a service, which may have done more than change files. "partly" means that it may
   * also have changed files that `changedFiles` lacks, such as packages.
   */
  ran?: 'seen' | 'partly'
  /** A command before the last pipe has failed, although the call counts as successful. */
  hidesFailure?: true
  /** Paths of the finished documents that the call has created, such as a Word file or images. */
  documents?: string[]
  /** The call only read something: it has changed, created and run nothing. */
  isLook?: true
  /** Set when the call should have changed something but didn't. */
  missed?: MissedChange
  /** The call had no consent of the user. */
  isDeclined?: true
  /** Nobody answered the question whether the call may run. `deletes` is what it would have deleted. */
  unanswered?: { deletes: string[] }
  /** The file's text before the call; null when there was no file. */
  beforeContent?: string | null
}

/** A change that was requested but failed, and that no later change has replaced. */
export interface MissedChange {
  /** The failed change counts as replaced only after a later change of one of these files. */
  files?: string[]
  /** The failed change counts as replaced only after a document was created. */
  isDocument?: true
}

/**
 * The checks that a project may define. In `task_complete`, the model can name those that the user doesn't want to be
 * run.
 */
export const projectChecks = ['build', 'lint', 'test'] as const
export type ProjectCheck = (typeof projectChecks)[number]

export interface GateResult {
  ok: boolean
  detail: string
  /** A remark for the user at the end of the task. It doesn't block completion. */
  note?: string
  /**
   * The project that was checked, and the number of tool calls at that time. The result is valid until something
   * changes.
   */
  folder?: string
  calls?: number
  /** The failures that the project already had before the task. */
  before?: string
  /** The model is told once and then decides: the failure is an old one, or a matter of style. */
  isMinor?: true
  /** All failures existed before the task. */
  isOld?: true
  /** The check was skipped, or came to no result. */
  isUnchecked?: true
  /** The results for each project, when the task has changed several. */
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
  /** How many unchanged lines were cut off at the start and at the end. */
  linesBefore?: number
  linesAfter?: number
  /** The number of changed lines, also when the texts are too long to be shown; absent for binary files. */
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
  /** The change has deleted the file. */
  isDeletedFile?: true
  /** The size of a deleted file's content that is kept for undo. */
  heldBytes?: number
  /** The file's previous path, when a command has moved it. */
  movedFrom?: string
  /** Another task's command ran at the same time and may have made the change. */
  isShared?: true
  /** Another program has made the change while the command ran. */
  isForeign?: true
  /** The change was found after the program had been killed, so the user may have made it. */
  isLater?: true
}

/** A tool call that waits for the user's approval. */
export interface PendingToolApproval {
  approvalId: string
  toolCallId: string
  taskId: string
  toolName: string
  /** The arguments as JSON, or unchanged when they are a text already. */
  args: string
  /** What the call would do to the user's files, in one sentence. */
  reason: string
  /** The files and folders that the call deletes, as paths that the user recognises. */
  deletes?: string[]
  /** Every effect of the call can be undone. */
  isUndoable?: boolean
  /** The call reads or sends something, and destroys nothing. */
  losesNothing?: boolean
  /** The complete command or path that the user has to judge. */
  subject: string
  /** The working directory of a command; absent for all other calls. */
  folder?: string
  /** The hosts that an approval allows for the rest of the conversation. */
  hosts?: string[]
  /** Files without a copy, and folders with such files, that an approval allows the conversation to overwrite. */
  overwrites?: string[]
  /** The tool's name, if the user can allow all its calls for the rest of the conversation. */
  allowableTool?: string
  /**
   * The call has begun, and one of its programs wants to connect to the hosts. The question has no time limit and can
   * outlive its task.
   */
  isConnection?: boolean
  isDestructive: boolean
  askedAt: number
}
