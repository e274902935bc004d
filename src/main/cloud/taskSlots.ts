import { cloudPaths } from '../../shared/deployment'
import { askCloud } from './cloudClient'

const mostTasks = 4

/** Slots of running tasks, by task id. Where the cloud service was out of reach, the slot is a local one. */
const slots = new Map<string, 'cloud' | 'local'>()
const listeners = new Set<(busy: boolean) => void>()

/** There is no room for a further task now. */
export class SlotRefusedError extends Error {
  override readonly name = 'SlotRefusedError'
}

/** Takes a slot for a task, which then holds it until `releaseTaskSlot`. Throws when there is none. */
export async function acquireTaskSlot(taskId: string): Promise<void> {
  if (slots.has(taskId)) return
  const reply = await askCloud(cloudPaths.taskSlots, { method: 'POST', body: { taskId } })
  if (reply.kind === 'answer') return hold(taskId, 'cloud')
  if (reply.kind === 'refused' && reply.status < 500)
    throw new SlotRefusedError(reply.error ?? `任务未能开始：云服务拒绝了请求（HTTP ${reply.status}）`)
  if (slots.size >= mostTasks)
    throw new SlotRefusedError(`同时运行的任务已达 ${mostTasks} 个，请等其中一个结束后再试`)
  hold(taskId, 'local')
}

/** Gives back what the task took; a second call does nothing. */
export async function releaseTaskSlot(taskId: string): Promise<void> {
  const kind = slots.get(taskId)
  if (!slots.delete(taskId)) return
  tellListeners()
  if (kind === 'local') return
  const path = `${cloudPaths.taskSlots}/${encodeURIComponent(taskId)}`
  const reply = await askCloud(path, { method: 'DELETE', timeoutMs: 3_000 })
  if (reply.kind !== 'answer') console.warn(`[TaskSlots] 未能归还任务 ${taskId} 的名额`)
}

/** Has the cloud service account for what the task used. */
export async function settleAgentTask(taskId: string, title: string): Promise<void> {
  const reply = await askCloud(cloudPaths.settleTask, { method: 'POST', body: { taskId, title } })
  if (reply.kind === 'refused') throw new Error(reply.error ?? `云服务拒绝了结算（HTTP ${reply.status}）`)
  if (reply.kind === 'unreachable') throw new Error('云服务无法连接')
}

/** Hears whether any task runs, each time that changes or may have. */
export function onTasksRunning(listener: (running: boolean) => void): void {
  listeners.add(listener)
}

function hold(taskId: string, kind: 'cloud' | 'local'): void {
  slots.set(taskId, kind)
  tellListeners()
}

function tellListeners(): void {
  for (const listener of listeners) listener(slots.size > 0)
}
