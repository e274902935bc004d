import { randomUUID } from 'node:crypto'
import type { ConsentRequest, Deletion } from '../../../tools/registry/types'
import { isSubPath } from '../../../base/files/paths'
import type { PendingToolApproval } from '../../../../shared/agent/work'
import { approvalMs } from '../../../../shared/agent/approvalMs'
import { runningTask, runningTasks, tasksOfPage } from '../runningTasks'
import type { Task } from '../Task'
import { isForOneCall } from '../../../tools/commands/sandbox/places'
import { untilStopped } from '../../../base/processes/untilStopped'

interface ApprovalRequest extends ConsentRequest {
  taskId: string
  toolCallId: string
  toolName: string
  args: unknown
  /** If the user doesn't answer, a destructive call is cancelled and any other one runs. */
  isDestructive: boolean
  /** Called if the call is cancelled because nobody has answered. */
  onUnanswered?: () => void
}

export interface PendingApproval {
  /** The request as the page gets it. */
  asked: PendingToolApproval
  resolve(allowed: boolean): void
}

/** Asks the user to approve a tool call and returns whether it may run. Only one call of a task can wait at a time. */
export async function awaitToolApproval(request: ApprovalRequest): Promise<boolean> {
  const { toolName, isDestructive, deletes } = request
  const task = runningTask(request.taskId)
  if (!task || task.signal.aborted) return false
  const outermost = runningTask(task.pageTaskId) ?? task
  if (isAlreadyApproved(request, outermost)) return true
  if (outermost.request.context.isUnattended) return mayRunUnattended(request, outermost)
  task.approval?.resolve(false)
  const asked = shownRequest(request, task)
  let timer: NodeJS.Timeout | undefined
  const answer = new Promise<boolean>((resolve) => {
    task.approval = { asked, resolve }
    const giveUp = () => {
      task.stream.emitOperation(timeoutText(toolName, isDestructive))
      if (isDestructive) request.onUnanswered?.()
      resolve(!isDestructive)
    }
    timer = setTimeout(giveUp, approvalMs(isDestructive))
  })
  task.page?.send('agent', 'onPendingToolApproval', asked)
  try {
    const isAllowed = await task.clock.during(untilStopped(answer, task.signal))
    if (isAllowed !== true || task.signal.aborted) return false // the task may have been stopped right after the approval
    outermost.agreedDeletions.push(...(deletes ?? []))
    grantPermits(request, task)
    return true
  } finally {
    clearTimeout(timer)
    if (task.approval?.asked === asked) task.approval = undefined
    task.stream.emit('question_closed', { id: asked.approvalId })
  }
}

/** Returns the request as the page gets it. */
function shownRequest(request: ApprovalRequest, { pageTaskId }: Task): PendingToolApproval {
  const { toolCallId, toolName, args, reason, subject, folder, permits } = request
  const { isDestructive, isUndoable, losesNothing, deletes, allowableTool } = request
  return {
    approvalId: randomUUID(),
    taskId: pageTaskId,
    args: typeof args === 'string' ? args : JSON.stringify(args),
    deletes: deletes?.map(({ name }) => name),
    hosts: permits?.hosts,
    overwrites: permits?.overwrites,
    ...{ toolCallId, toolName, reason, subject, folder, allowableTool },
    ...{ isDestructive, isUndoable, losesNothing },
    askedAt: Date.now(),
  }
}

interface HostQuestion extends PendingApproval {
  conversationId?: string
  answer: Promise<boolean | undefined>
}

/**
 * Open questions about connections, by approval id. They have no time limit and can outlive their task, because servers
 * and scheduled runs don't wait for the answer: it counts for their next connection.
 */
const hostQuestions = new Map<string, HostQuestion>()

/**
 * Asks the user whether the commands of a conversation may connect to a host. Resolves to undefined if the question was
 * withdrawn before it was answered.
 */
export function askAboutHost(
  request: ApprovalRequest,
  host: string,
  task: Task,
  withdrawn?: AbortSignal,
): Promise<boolean | undefined> {
  const { conversationId } = task.request.context
  const same = [...hostQuestions.values()].find(
    (question) => question.conversationId === conversationId && question.asked.hosts?.includes(host),
  )
  if (same) return same.answer
  const wanted = { ...request, permits: { hosts: [host] } }
  const asked = { ...shownRequest(wanted, task), isConnection: true }
  const id = asked.approvalId
  let resolve = (_isAllowed: boolean | undefined) => {}
  const answer = new Promise<boolean | undefined>((settle) => (resolve = settle)).then((isAllowed) => {
    hostQuestions.delete(id)
    if (isAllowed) grantPermits(wanted, task)
    task.stream.emit('question_closed', { id })
    return isAllowed
  })
  withdrawn?.addEventListener('abort', () => resolve(undefined))
  hostQuestions.set(id, { asked, resolve, answer, conversationId })
  task.page?.send('agent', 'onPendingToolApproval', asked)
  return answer
}

/** Returns all questions that the user can still answer. */
export const openApprovals = (): PendingToolApproval[] =>
  [...runningTasks().flatMap(({ approval }) => approval ?? []), ...hostQuestions.values()].map(
    ({ asked }) => asked,
  )

function grantPermits({ permits }: ApprovalRequest, { permissions }: Task): void {
  const { reads = [], changes = [], overwrites = [], hosts = [] } = permits ?? {}
  permissions.overwrites = [...(permissions.overwrites ?? []), ...overwrites]
  permissions.reads.push(...reads)
  permissions.changes.push(...changes.filter((path) => !isForOneCall(path)))
  permissions.hosts.push(...hosts)
}

/** Whether an earlier approval covers the call. */
function isAlreadyApproved({ isDestructive, isUndoable, deletes }: ApprovalRequest, task: Task): boolean {
  if (!isDestructive) return task.isTrusted
  if (!isUndoable) return false
  return task.isTrusted || (deletes?.every((each) => isCoveredByApproval(each, task)) ?? false)
}

/**
 * Whether a call may run in an unattended task: if it can be undone, or if the user has allowed the same call before.
 */
function mayRunUnattended(request: ApprovalRequest, task: Task): boolean {
  const { toolName, subject, folder, reason, isDestructive, isUndoable, onUnanswered } = request
  if (!isDestructive) return true
  const { allowedCalls = [] } = task.request.context
  const isAllowed = allowedCalls.some(
    (call) => call.toolName === toolName && call.subject === subject && call.folder === folder,
  )
  if (isAllowed) grantPermits(request, task)
  const isRunning = isUndoable === true || isAllowed
  if (!isRunning) {
    onUnanswered?.()
    askAboutHosts(request, task)
  }
  task.stream.emitOperation(`${isRunning ? 'ℹ️ 无人值守，没有询问' : '⛔ 无人值守，已跳过'}：${reason}`)
  return isRunning
}

/** Lets the user allow the hosts for the next run, if the call was only skipped because it would send data to them. */
function askAboutHosts(request: ApprovalRequest, task: Task): void {
  const { hosts = [], reads = [], changes = [] } = request.permits ?? {}
  const isOnlyAboutHosts = request.losesNothing && reads.length + changes.length === 0
  if (!isOnlyAboutHosts || !hosts.every((host) => /^[\w./-]+$/.test(host))) return
  for (const host of hosts) void askAboutHost(request, host, task)
}

function isCoveredByApproval({ path, isPart }: Deletion, { agreedDeletions }: Task): boolean {
  return !isPart && agreedDeletions.some((agreed) => !agreed.isPart && isSubPath(agreed.path, path))
}

/** Answers an approval; without an id, the one for the named tool. Returns false if no such call waits. */
export function answerApproval(
  taskId: string,
  toolName: string,
  allowed: boolean,
  approvalId?: string,
): boolean {
  const waiting = tasksOfPage(taskId).flatMap((task) => task.approval ?? [])
  const approval = [...waiting, ...hostQuestions.values()].find(({ asked }) =>
    approvalId === undefined
      ? asked.toolName === toolName && asked.taskId === taskId
      : asked.approvalId === approvalId,
  )
  approval?.resolve(allowed)
  return approval !== undefined
}

function timeoutText(toolName: string, isDestructive: boolean): string {
  return isDestructive
    ? `⛔ 危险命令 "${toolName}" 审批超时（180s）未获响应，已自动取消（未执行）`
    : `⚠️ 工具 "${toolName}" 审批超时（120s）未获响应，已自动放行`
}
