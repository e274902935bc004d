/*
 * Connects the page's agent calls to running tasks, stored events and file backups. Both ways of
 * starting a task share `execute`, which ties the request to the calling window and hands it to
 * `executeRequest` with different work. Calls that steer a task look it up by ID at that moment,
 * so one that has ended is simply not found. A single `TrajectoryFiles` instance serves execution,
 * recovery, loading and deletion. Recovery of changes starts at registration, and loading a
 * trajectory waits for it.
 */
import { join } from 'node:path'
import type { TaskRequest } from '../../../shared/agent/taskRequest'
import type { UndoAnswer } from '../../../shared/hostApi/agent'
import { failure, type OperationResult } from '../../../shared/result'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import { userDataFolder } from '../../base/program/appFolders'
import { withTimeout } from '../../base/processes/withTimeout'
import { getBackupService } from '../../workspace/history/FileBackupService'
import { undoBesideGit } from '../../workspace/history/undoBesideGit'
import type { UndoOutcome } from '../../workspace/history/undoChanges'
import { shownDiff, sendTrackedChanges, untoldChanges } from '../calls/page/fileChange'
import { answerApproval, openApprovals } from '../task/questions/approvals'
import {
  answerDecision,
  runningTask,
  runningTasks,
  tasksOfPage,
  triggerStepAbort,
} from '../task/runningTasks'
import { TaskPage } from '../task/TaskPage'
import { StreamingManager } from '../task/stream/StreamingManager'
import { TrajectoryFiles } from '../task/stream/TrajectoryFiles'
import { type EntryServices, executeRequest, type Work } from './executeRequest'
import { runAgent } from './runAgent'
import { runTeam } from './runTeam'

const endTimeoutMs = 3000

interface AgentRecords {
  /** Stops the tasks and deletes their stored events. */
  discardTasks(taskIds: string[]): Promise<void>
}

/** Registers the `agent.*` operations of the bridge. */
export function registerAgentOperations(
  bridge: Bridge,
  windows: () => ShellWindow[],
  services: EntryServices,
): AgentRecords {
  const trajectories = new TrajectoryFiles(join(userDataFolder(), 'trajectories'))
  // Kept as a promise, so the operations are registered without waiting for recovery. The `catch`
  // logs a rejection and lets the promise fulfil, so `load` can await it without failing.
  const recovered = services
    .recoverChanges((call, changes) => {
      const stream = new StreamingManager(call.taskId)
      // The listener is attached before anything is sent, so that the recovered changes are
      // appended to the stored events.
      stream.onEvent((event) => trajectories.append(event))
      return sendTrackedChanges(stream, call, changes)
    })
    .catch((error: unknown) => console.warn('[Agent] 无法找回中断的命令的改动:', error))

  const execute = async <Answer>(request: TaskRequest, work: Work<Answer>) => {
    const window = bridge.callingWindow()
    const page = new TaskPage(bridge, window, windows)
    // Without a calling window there is nothing to watch, and `stopWatching` stays undefined.
    const stopWatching = window?.onClosed(() => page.send('agent', 'onTaskMoved', request.taskId))
    try {
      // The `await` matters: with a bare `return` of the promise, the `finally` block would run at
      // once and stop watching the window while the task is still working.
      return await executeRequest(request, { work, page, services, trajectories })
    } finally {
      stopWatching?.()
    }
  }

  bridge.handle('agent', {
    execute: (request) => execute(request, runAgent),
    teamExecute: (request) => execute(request, runTeam),
    async cancel(taskId) {
      const task = runningTask(taskId)
      // Read before `cancel()`, so it doesn't depend on whether the task is still listed
      // afterwards. The empty object covers an ID with no tasks.
      const { checkpoint } = tasksOfPage(taskId)[0] ?? {} // of a team, that of its current role
      task?.cancel()
      await checkpoint?.stored // the page reads the checkpoint right after this call
      return task ? { success: true } : failure('任务未找到')
    },
    async teamPause(taskId) {
      const task = runningTask(taskId)
      // `pause` is optional on a task. One without it is left alone and gets the same failure as
      // an unknown ID; `teamResume` works likewise.
      task?.pause?.()
      return task?.pause ? { success: true } : failure('任务未找到或该任务不支持暂停')
    },
    async teamResume(taskId) {
      const task = runningTask(taskId)
      task?.resume?.()
      return task?.resume ? { success: true } : failure('任务未找到或该任务不支持恢复')
    },
    async skipStep(taskId) {
      if (!runningTask(taskId)) return failure('任务未找到或已结束')
      triggerStepAbort(taskId)
      // Copies the calls that are running at this moment. Calls that start later aren't waited
      // for.
      const calls = tasksOfPage(taskId).flatMap(({ runningCalls }) => [...runningCalls])
      await withTimeout(Promise.all(calls), endTimeoutMs) // the user may start the next step immediately
      return { success: true }
    },
    async listRunning() {
      // Tasks with a parent are left out, so the page gets the IDs of top-level tasks.
      const known = runningTasks().filter((task) => !task.parent)
      return { success: true, taskIds: known.map(({ taskId }) => taskId) }
    },
    listApprovals: async () => openApprovals(),
    async approveTool(taskId, toolName, approvalId, forAll = false) {
      // Looked up before answering, because an answered approval need no longer be among the open
      // ones.
      const { allowableTool } = openApprovals().find((asked) => asked.approvalId === approvalId) ?? {}
      const isFound = answerApproval(taskId, toolName, true, approvalId)
      const task = runningTask(taskId)
      // The permission is widened only if the answer reached an open approval and the task still
      // runs. An `allowableTool` widens it by that one entry; without one the whole task becomes
      // trusted.
      if (task && isFound && forAll) {
        if (allowableTool) task.permissions.tools?.push(allowableTool)
        else task.isTrusted = true
      }
      return approvalAnswer(isFound)
    },
    rejectTool: async (taskId, toolName, approvalId) =>
      approvalAnswer(answerApproval(taskId, toolName, false, approvalId)),
    respondToPrompt: async (taskId, choiceText, choiceIndex, promptId) =>
      answerDecision(taskId, String(choiceText), choiceIndex, promptId)
        ? { success: true }
        : failure('未找到待响应的用户提示或待决决策'),

    undoChanges,
    // With `failure` as the second argument of `then`, a rejected redo reaches the page as an
    // answer instead of a rejected call.
    redoChanges: (backupIds) => getBackupService().redo(backupIds).then(undoAnswer, failure),
    releaseChanges: (backupIds) =>
      services.releaseChanges(backupIds).then(() => ({ success: true as const }), failure),

    async getFileDiff(filePath, firstId, lastId) {
      const diff = await getBackupService().getDiffOver(filePath, firstId, lastId)
      return diff ? shownDiff(diff) : null
    },

    trajectory: {
      list: async () => ({ success: true, trajectories: await trajectories.list() }),
      async load(taskId) {
        await recovered
        const events = await trajectories.load(taskId)
        // Untold changes are added after the stored events, and only once the task no longer runs.
        // A running task could still report them itself, and the page would get them twice.
        const untold = runningTask(taskId) ? [] : await untoldChanges(taskId, events)
        return { success: true, events: [...events, ...untold] }
      },
      delete: async (taskId) => ({ success: await trajectories.delete(taskId) }),
    },
  })

  return {
    async discardTasks(taskIds) {
      for (const taskId of taskIds) {
        const task = runningTask(taskId)
        task?.cancel()
        // The task gets up to 3 seconds to end before its events are deleted, since one that still
        // runs could append to them again. An unknown ID has no `ended`; `allSettled` then settles
        // at once and the deletion still takes place. Tasks are handled one after another, so
        // three slow ones can take about 9 seconds.
        await withTimeout(Promise.allSettled([task?.ended]), endTimeoutMs)
        await trajectories.delete(taskId)
      }
    },
  }
}

/** Stops all tasks and releases their slots. Otherwise the cloud service would still count them at the next start. */
export async function stopAllTasks(services: Pick<EntryServices, 'slots'>): Promise<void> {
  // `map` runs each callback up to its first `await`, so all tasks are cancelled before any is
  // waited for, and their waits overlap.
  const stopped = runningTasks().map(async (task) => {
    task.cancel()
    await withTimeout(task.ended, 1500)
    await services.slots.release(task.taskId)
  })
  // This limit covers waiting and releasing together. A task that uses its full 1.5 seconds leaves
  // about as much for the release of its slot.
  await withTimeout(Promise.allSettled(stopped), 3000)
}

async function undoChanges(
  changes: { filePath: string; backupId: string }[],
  mayReplace?: boolean,
): Promise<UndoAnswer> {
  try {
    // The backup undo is passed as a callback, so `undoBesideGit` decides when it runs. A `commit`
    // is put into the answer only if there is one.
    const { undone, commit } = await undoBesideGit(
      changes.map(({ filePath }) => filePath),
      () => getBackupService().undo(changes, mayReplace),
    )
    return { ...undoAnswer(undone), ...(commit && { commit }) }
  } catch (error) {
    return failure(error)
  }
}

/**
 * Translates an outcome for the page: `{ id: 'a', x: 1 }` in `left` becomes `{ backupId: 'a', x: 1
 * }`. `kept` is omitted, not sent as undefined, when the outcome has none.
 */
const undoAnswer = ({ undone, left, kept }: UndoOutcome) => ({
  success: true as const,
  undone: undone.map(({ id }) => id),
  left: left.map(({ id, ...reason }) => ({ backupId: id, ...reason })),
  ...(kept && { kept }),
})

function approvalAnswer(found: boolean): OperationResult {
  return found ? { success: true } : failure('未找到待审批的工具调用')
}
