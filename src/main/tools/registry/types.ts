import type { FolderQuestions } from '../../workspace/folders/folderAccess'
import type { TrackedChanges } from '../../workspace/history/ChangeTracker'
import type { BackupDiff } from '../../../shared/agent/work'
import type { JsonSchema } from '../../../shared/tools'

export type { JsonSchema, SecurityLevel, ToolDisplay } from '../../../shared/tools'

export type ToolArgs = Record<string, unknown>

/** What the user has allowed for the rest of a task, beside its own folders. */
export interface Permissions {
  /** Files and folders outside that may be read. */
  reads: string[]
  /** Files and folders outside that may be read and changed. */
  changes: string[]
  /** Hosts to which something may be sent. */
  hosts: string[]
}

/** What a running tool knows of the task that called it. */
export interface ToolContext {
  workspacePath?: string
  conversationId?: string
  taskId?: string
  /** The id of the model's call. */
  callId?: string
  /** The folder for finished documents; absent without a workspace. */
  outputDir?: string
  signal?: AbortSignal
  /** Folders that the user allowed beside the workspace. */
  allowedPaths?: string[]
  permissions?: Permissions
  /** Folders that the system refused, for which this task has asked the user. */
  askedFolders?: FolderQuestions
  /** The folder that the last `cd` has set. */
  currentCwd?: string
  /** What came into being while one of them ran is the task's own. */
  earlierCalls?: readonly EarlierCall[]
  /** Each text is shown to the user as a line of what is going on. */
  onProgress?: (text: string) => void
  /** Gets what a command prints, as it comes. */
  onOutput?: (text: string) => void
  /** Hears from which folder the next calls go on, after a command. */
  onFolder?: (folder: string) => void
  /**
   * Hears of the path because of which a call was refused, or because of which the sandbox has kept a command from its
   * work: it lies outside the task's folders.
   */
  onOutside?: (path: string, isBlocked?: boolean) => void
  /** Gets what a call would change in its text file, which then stays as it is. */
  onPreview?: (diff: BackupDiff) => void
  /** Hears what a call has changed that nobody could name before, also when the call has failed. */
  onChanges?: (changes: TrackedChanges) => Promise<void>
}

/** What is known of a call that the task has made before. */
export interface EarlierCall {
  /** In milliseconds, as the duration. */
  timestamp: number
  duration: number
  /** Files that it has written or deleted. */
  changedFiles?: string[]
  /** Those of them that a command has made. */
  addedFiles?: string[]
  /** The text of its one file before; null when there was no file. */
  beforeContent?: string | null
}

/** A text, or a record of which the tool loop reads the fields named here. */
export type ToolResult = string | ToolResultRecord

export interface ToolResultRecord {
  /** False means failure. */
  success?: boolean
  error?: string
  /** The program does not allow the call: nothing has run. */
  isRefused?: true
  /** Anything but 0 means failure. */
  exitCode?: number | null
  /** The file that was read or written. */
  path?: string
  content?: unknown
  /** Images beside the one at `path`, of a tool that shows some. */
  shownImages?: string[]
  /** The backup that was taken before the file was written. */
  _backupId?: string
  /** There was no such file before. */
  created?: boolean
  [field: string]: unknown
}

/** What a call touches, told before it runs. Paths are absolute; a folder stands for what lies in it. */
export interface CallEffects {
  reads: string[]
  writes: string[]
  deletes: string[]
  /** What it names and may change beside these: of a very large folder only that is kept. */
  named?: string[]
  /** Nobody can name all that it may change: a command, code, a tool that says nothing of itself. */
  mayWriteAnything: boolean
  /** A command that only shows something. */
  isLook?: boolean
  /** Goes beyond this machine. */
  usesNetwork: boolean
  /** What it finds or leaves behind is more than files: it runs after all calls before it, and before all after it. */
  isInOrder?: boolean
}

/** What a call reads of the user's own outside the task's folders, and where it sends something. */
export interface Reach {
  /** Absolute paths; a folder stands for what lies in it. */
  reads: string[]
  sends: Sending[]
}

export interface Sending {
  /** A host, the address of a repository without its protocol, or the name of a service. */
  to: string
  /** What goes there, as far as it can be named. */
  what?: string[]
  /** It isn't enough that the user has named the host. */
  isAlwaysAsked?: boolean
}

/** Something that a call deletes and that was there before the task. */
export interface Deletion {
  path: string
  /** As the user knows it. */
  name: string
  /** Only the run decides which files of this folder go. */
  isPart?: boolean
  /** It, or something in it, can't be brought back. */
  isLost?: boolean
}

/**
 * What the user is asked before a call runs. Without an answer it doesn't.
 *
 * There are three reasons to ask, which the help tells, too: files go that the user had before the task, something is
 * lost for good, or something is sent out. All else runs, and is shown with its undo.
 */
export interface ConsentRequest {
  /** What the call would do to the user's things, in one sentence. */
  reason: string
  /** What goes, where the question is about a deletion. */
  deletes?: Deletion[]
  /** What a yes allows for the rest of the task, beside the call itself. */
  permits?: Partial<Permissions>
  /** All that the question is about can be brought back. */
  isUndoable?: boolean
  /** The call reads or sends something, and destroys nothing. */
  losesNothing?: boolean
  /** What will run or go, whole: the fields that the tool really uses. */
  subject: string
  /** Where it runs; absent for what runs nothing. */
  folder?: string
}

/** A tool as it is offered to a model. */
export interface ToolDefinition {
  name: string
  description: string
  input_schema: JsonSchema
}
