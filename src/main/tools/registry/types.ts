import type { CheckPlace } from '../../base/files/openChecked'
import type { WorkClock } from '../../base/processes/WorkClock'
import type { FolderQuestions } from '../../workspace/folders/folderAccess'
import type { TrackedChanges } from '../../workspace/history/ChangeTracker'
import type { BackupDiff } from '../../../shared/agent/work'
import type { JsonSchema } from '../../../shared/tools'

export type { JsonSchema, SecurityLevel, ToolDisplay } from '../../../shared/tools'

export type ToolArgs = Record<string, unknown>

/** What the user has allowed for the rest of a task, in addition to its own folders. */
export interface Permissions {
  /** Files and folders outside the workspace that may be read. */
  reads: string[]
  /** Files and folders outside the workspace that may be read and changed. */
  changes: string[]
  /** Files without a copy that may be overwritten, and folders with such files. */
  overwrites?: string[]
  /** Hosts that data may be sent to. */
  hosts: string[]
  /** Tools of plugins and MCP servers that may change things without asking. */
  tools?: string[]
  /** Folders with keys that all commands may use. Others are only opened for commands that obviously need them. */
  openSecrets?: string[]
}

/** "unanswered": the user was asked, and the connection couldn't wait for the answer. */
export type ConnectionDecision = 'allowed' | 'refused' | 'unanswered'

/**
 * Decides whether a command may connect to a host. `left` is aborted when nobody waits for the command any longer,
 * and `stopped` when none of its programs run any longer.
 */
export type MayConnect = (
  host: string,
  command: { left: AbortSignal; stopped: AbortSignal },
) => Promise<ConnectionDecision>

/** A project from elsewhere, and what the program would run there once the user trusts it. */
export interface ProjectToTrust {
  folder: string
  purpose: string
}

/** Information about the calling task, passed to a tool. */
export interface ToolContext {
  workspacePath?: string
  conversationId?: string
  taskId?: string
  /** The id of the tool call, as assigned by the model. */
  callId?: string
  /** The folder for finished documents. Undefined without a workspace. */
  outputDir?: string
  signal?: AbortSignal
  /** Folders that the user has allowed in addition to the workspace. */
  allowedPaths?: string[]
  permissions?: Permissions
  /** The folders that the operating system has blocked and for which this task has already asked the user. */
  askedFolders?: FolderQuestions
  /** Decides whether a running command may connect to a host. */
  mayConnect?: MayConnect
  /** Limits the time of a command. Paused while the user is asked something. */
  clock?: WorkClock
  /** The working directory after the last `cd` command. */
  currentCwd?: string
  /** The task's previous calls. Files created while one of them ran belong to the task. */
  earlierCalls?: readonly EarlierCall[]
  /** The files that earlier turns of the conversation have read, written or created, the latest last. */
  knownFiles?: readonly string[]
  /** The folder with everything that the conversation has lost by compaction. Only file tools may read it. */
  recordFolder?: string
  /** Shows a text to the user as the current progress. */
  onProgress?: (text: string) => void
  /** Called with the output of a command as it arrives. */
  onOutput?: (text: string) => void
  /** Called with the new working directory after a command has changed it. */
  onFolderChange?: (folder: string) => void
  /**
   * Called with a path outside the task's folders if a call was refused because of it, or if the sandbox has blocked
   * a command's access to it. The path of a missing folder ends with "/".
   */
  onOutsidePath?: (path: string, isBlocked?: boolean) => void
  /** Called with the changes that a call would make to a text file. The file isn't changed then. */
  onPreview?: (diff: BackupDiff) => void
  /** Throws if the call may not use a file. Receives its path without links, just before it is read or changed. */
  checkPlace?: CheckPlace
  /**
   * Called with the changes that a call has made if they weren't known in advance. Also called if the call has
   * failed.
   */
  onChanges?: (changes: TrackedChanges) => Promise<void>
}

/** A previous call of the task. */
export interface EarlierCall {
  /** The start time in milliseconds. The duration is in milliseconds, too. */
  timestamp: number
  duration: number
  /** The files that the call has written or deleted. */
  changedFiles?: string[]
  /** The files among them that a command has created. */
  addedFiles?: string[]
  /**
   * The previous text of the changed file, or null if the file is new. Only set if the call has changed a single
   * file.
   */
  beforeContent?: string | null
  /** The arguments, the result as the model got it, and whether the call has succeeded. */
  args?: ToolArgs
  result?: string
  success?: boolean
}

/** A text, or a record. The fields declared here are used by the tool loop. */
export type ToolResult = string | ToolResultRecord

export interface ToolResultRecord {
  /** False if the call has failed. */
  success?: boolean
  error?: string
  /** Set if the program doesn't allow the call. Nothing was executed then. */
  isRefused?: true
  /** Any value except 0 means that the call has failed. */
  exitCode?: number | null
  /** The path of the file that was read or written. */
  path?: string
  content?: unknown
  /** Further images in addition to the one at `path`, for tools that show images. */
  shownImages?: string[]
  /** The id of the backup that was made before the file was written. */
  _backupId?: string
  /** The call succeeded, but the file already had this content. */
  _isUnchanged?: true
  /** Whether the file is new. */
  created?: boolean
  [field: string]: unknown
}

/**
 * What a call reads and changes, determined before it runs. Paths are absolute; a folder includes everything in it.
 */
export interface CallEffects {
  reads: string[]
  writes: string[]
  deletes: string[]
  /** Further paths in the arguments that the call may change. In very large folders, only these are backed up. */
  named?: string[]
  /**
   * The files and folders that a command deletes itself, without the scripts of the project. Those that it searches for
   * are given by a pattern with "**".
   */
  removes?: string[]
  /** Whether the call certainly changes no existing files but those in `named`. */
  changesOnlyNamed?: boolean
  /** Whether the call could change any file, as a command, a script or an unknown tool. */
  canWriteAnything: boolean
  /** Whether a command only displays something. */
  isReadOnlyCommand?: boolean
  /** Whether a command can only change files in the workspace, as `mv` and `sed -i` do. */
  onlyChangesFiles?: boolean
  /** Whether the call accesses the network. */
  usesNetwork: boolean
  /**
   * Whether the call has effects other than on files. It then runs after all previous calls and before all later
   * ones.
   */
  mustRunInOrder?: boolean
}

/** The user's files that a call reads outside the task's folders, and where it sends data. */
export interface Reach {
  /** Absolute paths. A folder includes everything in it. */
  reads: string[]
  sends: Sending[]
}

export interface Sending {
  /** A host, the URL of a repository without its protocol, or the name of a service. */
  to: string
  /** Descriptions of the data that is sent, if known. */
  what?: string[]
  /** Whether to ask even if the user has mentioned the host. */
  isAlwaysAsked?: boolean
}

/** Something that a call deletes and that existed before the task. */
export interface Deletion {
  path: string
  /** The name to show to the user. */
  name: string
  /** Whether only some files in this folder are deleted. Which ones is only known when the call runs. */
  isPart?: boolean
  /** Whether the deletion can't be completely undone. */
  isLost?: boolean
}

/**
 * A question to the user before a call runs. The call waits for the answer.
 *
 * There are three reasons to ask, which are also explained in the help: files that existed before the task are
 * deleted, something is lost permanently, or data is sent to another machine. All other calls run without asking and
 * can be undone.
 */
export interface ConsentRequest {
  /** One sentence that says what the call would do. */
  reason: string
  /** What is deleted, if the question is about a deletion. */
  deletes?: Deletion[]
  /** What the user's consent allows for the rest of the task, in addition to the call itself. */
  permits?: Partial<Permissions>
  /** The tool's name, if the user can allow all its calls for the whole conversation. */
  allowableTool?: string
  /** Whether everything that the question is about can be undone. */
  isUndoable?: boolean
  /** Whether the call only reads or sends data and deletes nothing. */
  losesNothing?: boolean
  /** The complete command, path or data that will be used, as shown to the user. */
  subject: string
  /** The working directory, if the call runs a command. */
  folder?: string
}

/** A tool's definition as sent to a model. */
export interface ToolDefinition {
  name: string
  description: string
  input_schema: JsonSchema
  /** The MCP server that offers the tool. */
  server?: string
}
