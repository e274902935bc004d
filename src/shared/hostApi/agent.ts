import type { AgentEvent } from '../agent/events'
import type { TrajectorySummary } from '../agent/records'
import type { TaskRequest, TeamTaskRequest } from '../agent/taskRequest'
import type { TaskResult, TeamResult } from '../agent/taskResult'
import type { BackupDiff, PendingToolApproval } from '../agent/work'
import type { Failure, OperationResult, Subscribe } from '../result'

export type UndoAnswer =
  | {
      success: true
      /** The ids of the changes that were undone. */
      undone: string[]
      /**
       * Changes that weren't undone. `changedSince`: the file was changed again later, and the user has to confirm that
       * this is lost, too.
       */
      left: { backupId: string; error: string; changedSince?: true }[]
      /** Where the replaced or removed content was saved. */
      kept?: string
      /** A commit that still contains the changes. */
      commit?: string
    }
  | Failure

/** Agent tasks. Answers to questions and approvals refer to them by id. */
export interface AgentApi {
  execute(
    request: TaskRequest,
  ): Promise<{ success: true; data: TaskResult } | (Failure & { slotRefused?: true })>
  teamExecute(
    request: TeamTaskRequest,
  ): Promise<{ success: true; data: TeamResult } | (Failure & { slotRefused?: true })>
  teamPause(taskId: string): Promise<OperationResult>
  teamResume(taskId: string): Promise<OperationResult>
  cancel(taskId: string): Promise<OperationResult>
  skipStep(taskId: string): Promise<OperationResult>
  listRunning(): Promise<{ success: true; taskIds: string[] }>
  /** Returns the tool calls that wait for approval, for a page that was loaded after they were asked for. */
  listApprovals(): Promise<PendingToolApproval[]>
  /** With `forTask`, calls that can be undone need no more approval in this task. */
  approveTool(
    taskId: string,
    toolName: string,
    approvalId?: string,
    forTask?: boolean,
  ): Promise<OperationResult>
  rejectTool(taskId: string, toolName: string, approvalId?: string): Promise<OperationResult>
  respondToPrompt(
    taskId: string,
    choiceText: string,
    choiceIndex?: number,
    promptId?: string,
  ): Promise<OperationResult>
  /** Undoes several changes together. With `mayReplace`, also where the same place was changed again later. */
  undoChanges(changes: { filePath: string; backupId: string }[], mayReplace?: boolean): Promise<UndoAnswer>
  /** Makes undone changes again. The answer's `undone` has those that could be made. */
  redoChanges(backupIds: string[]): Promise<UndoAnswer>
  /** Frees disk space at once: what these changes have deleted can no longer be restored. */
  releaseChanges(backupIds: string[]): Promise<OperationResult>
  /** Returns what a task has changed in a file between two changes, or null when that is no longer known. */
  getFileDiff(filePath: string, firstBackupId: string, lastBackupId: string): Promise<BackupDiff | null>
  trajectory: {
    list(): Promise<{ success: true; trajectories: TrajectorySummary[] }>
    load(taskId: string): Promise<{ success: true; events: AgentEvent[] }>
    delete(taskId: string): Promise<{ success: boolean }>
  }
  onEvent: Subscribe<[AgentEvent]>
  onPendingToolApproval: Subscribe<[PendingToolApproval]>
  /** The window that showed a task was closed, so this window receives its events from now on. */
  onTaskMoved: Subscribe<[taskId: string]>
}
