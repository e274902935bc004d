import { randomUUID } from 'node:crypto'
import { currentTask, pageTaskId } from '../../system/taskContext'
import type { StreamingManager } from '../stream/stream'
import { pageOf } from './running'

export interface ApprovalRequest {
  taskId: string
  toolCallId: string
  toolName: string
  args: unknown
  /** Without an answer a destructive call is cancelled; any other one runs. */
  isDestructive: boolean
  examples?: unknown[]
  stream: StreamingManager
}

interface PendingApproval {
  approvalId: string
  toolName: string
  resolve(allowed: boolean): void
}

/** At most one call of a task waits at a time. */
const pending = new Map<string, PendingApproval>()

/** Waits for the user's consent to a tool call: true runs it. */
export async function awaitToolApproval(request: ApprovalRequest): Promise<boolean> {
  const { taskId, toolName, isDestructive } = request
  const signal = currentTask()?.signal
  if (signal?.aborted) return false
  pending.get(taskId)?.resolve(false)
  const approvalId = randomUUID()
  const over = new AbortController()
  const answer = new Promise<boolean>((resolve) => {
    pending.set(taskId, { approvalId, toolName, resolve })
    signal?.addEventListener('abort', () => resolve(false), { signal: over.signal })
  })
  const timer = setTimeout(
    () => {
      request.stream.emitOperation(timeoutText(toolName, isDestructive))
      pending.get(taskId)?.resolve(!isDestructive)
    },
    isDestructive ? 180_000 : 120_000,
  )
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
    ...(request.examples && { examples: request.examples }),
  })
  try {
    return await answer
  } finally {
    clearTimeout(timer)
    over.abort()
    if (pending.get(taskId)?.approvalId === approvalId) pending.delete(taskId)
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
  const found = [...pending].find(
    ([id, waiting]) =>
      (id === taskId || pageTaskId(id) === taskId) &&
      (approvalId === undefined ? waiting.toolName === toolName : waiting.approvalId === approvalId),
  )
  if (!found) return false
  const [id, waiting] = found
  pending.delete(id)
  waiting.resolve(allowed)
  return true
}

function timeoutText(toolName: string, isDestructive: boolean): string {
  return isDestructive
    ? `⛔ 危险命令 "${toolName}" 审批超时（180s）未获响应，已自动取消（未执行）`
    : `⚠️ 工具 "${toolName}" 审批超时（120s）未获响应，已自动放行`
}
