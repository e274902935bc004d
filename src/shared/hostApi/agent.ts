import type { AgentEvent } from '../agent/events'
import type { TrajectorySummary } from '../agent/records'
import type { TaskRequest, TeamTaskRequest } from '../agent/taskRequest'
import type { TaskResult, TeamResult } from '../agent/taskResult'
import type { BackupDiff, PendingToolApproval } from '../agent/work'
import type { Failure, OperationResult, Subscribe } from '../result'

export type UndoAnswer =
  | {
      success: true
      /** The ids of the changes that were taken back. */
      undone: string[]
      /** `changedSince`: others have changed the same place, and the user has to say whether that may go too. */
      left: { backupId: string; error: string; changedSince?: true }[]
      /** The file or folder where all lies that was replaced or removed. */
      kept?: string
      /** A commit that still holds the changes. */
      commit?: string
    }
  | Failure

/** Agent tasks. Questions and approvals are answered by the id that they carry. */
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
  /** `forTask`: what can be undone runs unasked from now on. */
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
  /** Takes changes back as one. `mayReplace`: also where others have changed the same place since. */
  undoChanges(changes: { filePath: string; backupId: string }[], mayReplace?: boolean): Promise<UndoAnswer>
  /** Makes room at once: what these changes have deleted can't be brought back any more. */
  releaseChanges(backupIds: string[]): Promise<OperationResult>
  /** What a task has made of a file by one change up to another; null when that can't be told any more. */
  getFileDiff(filePath: string, firstBackupId: string, lastBackupId: string): Promise<BackupDiff | null>
  trajectory: {
    list(): Promise<{ success: true; trajectories: TrajectorySummary[] }>
    load(taskId: string): Promise<{ success: true; events: AgentEvent[] }>
    delete(taskId: string): Promise<{ success: boolean }>
  }
  onEvent: Subscribe<[AgentEvent]>
  onPendingToolApproval: Subscribe<[PendingToolApproval]>
  /** The window that showed a task has closed: from now on its events come here. */
  onTaskMoved: Subscribe<[taskId: string]>
}
