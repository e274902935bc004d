import { randomUUID } from 'node:crypto'
import type { Unsubscribe } from '../../../shared/result'
import { currentTask, pageTaskId } from '../../base/program/taskContext'
import type { StreamingManager } from './stream'
import { HeldByTasks } from './heldByTasks'
import { pageOf } from './running'

interface ApprovalRequest {
  taskId: string
  toolCallId: string
  toolName: string
  args: unknown
  /** Without an answer a destructive call is cancelled; any other one runs. */
  isDestructive: boolean
  stream: StreamingManager
}

interface PendingApproval {
  taskId: string
  approvalId: string
  toolName: string
  resolve(allowed: boolean): void
}

const pending = new HeldByTasks<PendingApproval>()

/** Waits for the user's consent to a tool call: true runs it. At most one call of a task waits at a time. */
export async function awaitToolApproval(request: ApprovalRequest): Promise<boolean> {
  const { taskId, toolName, isDestructive } = request
  const signal = currentTask()?.signal
  if (signal?.aborted) return false
  for (const earlier of pending.of(taskId)) if (earlier.taskId === taskId) earlier.resolve(false)
  const approvalId = randomUUID()
  const over = new AbortController()
  let forget: Unsubscribe | undefined
  let timer: NodeJS.Timeout | undefined
  const answer = new Promise<boolean>((resolve) => {
    forget = pending.hold(taskId, { taskId, approvalId, toolName, resolve })
    signal?.addEventListener('abort', () => resolve(false), { signal: over.signal })
    const outOfTime = () => {
      request.stream.emitOperation(timeoutText(toolName, isDestructive))
      resolve(!isDestructive)
    }
    timer = setTimeout(outOfTime, isDestructive ? 180_000 : 120_000)
  })
  pageOf(taskId)?.send('agent', 'onPendingToolApproval', {
    approvalId,
    toolCallId: request.toolCallId,
    taskId: pageTaskId(taskId),
    toolName,
    args: typeof request.args === 'string' ? request.args : JSON.stringify(request.args),
    reason: isDestructive
      ? '⚠️ 检测到破坏性删除命令，必须人工确认后才执行（不会自动放行）'
      : `工具 "${toolName}" 需要审批`,
    isDestructive,
  })
  try {
    return await answer
  } finally {
    clearTimeout(timer)
    over.abort()
    forget?.()
    request.stream.emit('question_closed', { id: approvalId })
  }
}

/** Without an id an approval is meant only when the tool's name fits. False when no such call waits. */
export function answerApproval(
  taskId: string,
  toolName: string,
  allowed: boolean,
  approvalId?: string,
): boolean {
  const found = pending
    .of(taskId)
    .find((waiting) =>
      approvalId === undefined ? waiting.toolName === toolName : waiting.approvalId === approvalId,
    )
  found?.resolve(allowed)
  return found !== undefined
}

function timeoutText(toolName: string, isDestructive: boolean): string {
  return isDestructive
    ? `⛔ 危险命令 "${toolName}" 审批超时（180s）未获响应，已自动取消（未执行）`
    : `⚠️ 工具 "${toolName}" 审批超时（120s）未获响应，已自动放行`
}
