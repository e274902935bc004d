import { cloudPaths } from '../../../shared/deployment'
import { askCloud } from './cloudClient'

/** How many tasks may run at once while the cloud service, which else decides, is out of reach. */
const mostTasks = 4

/** The tasks that hold a slot. */
const holders = new Set<string>()
const listeners = new Set<(running: boolean) => void>()

/** There is no room for a further task now. */
export class SlotRefusedError extends Error {
  override readonly name = 'SlotRefusedError'
}

/** Takes a slot for a task, which then holds it until `releaseTaskSlot`. Throws when there is none. */
export async function acquireTaskSlot(taskId: string): Promise<void> {
  if (holders.has(taskId)) return
  const reply = await askCloud(cloudPaths.taskSlots, { method: 'POST', body: { taskId } })
  if (reply.kind === 'refused' && reply.status < 500) {
    const reason = reply.error ?? `任务未能开始：云服务拒绝了请求（HTTP ${reply.status}）`
    throw reply.status === 429 ? new SlotRefusedError(reason) : new Error(reason)
  }
  if (reply.kind !== 'answer' && holders.size >= mostTasks)
    throw new SlotRefusedError(`同时运行的任务已达 ${mostTasks} 个，请等其中一个结束后再试`)
  holders.add(taskId)
  tellListeners()
}

/** Gives back what the task took; a second call does nothing. */
export async function releaseTaskSlot(taskId: string): Promise<void> {
  if (!holders.delete(taskId)) return
  tellListeners()
  // Also when the answer to the request for the slot never came: the service may have counted it.
  const path = `${cloudPaths.taskSlots}/${encodeURIComponent(taskId)}`
  const reply = await askCloud(path, { method: 'DELETE', timeoutMs: 3_000 })
  if (reply.kind === 'refused') console.warn(`[TaskSlots] 云服务没有收回任务 ${taskId} 的名额`, reply.error)
}

/** Has the cloud service account for what the task used. */
export async function settleAgentTask(taskId: string, title: string): Promise<void> {
  const reply = await askCloud(cloudPaths.settleTask, { method: 'POST', body: { taskId, title } })
  if (reply.kind === 'refused') throw new Error(reply.error ?? `云服务拒绝了结算（HTTP ${reply.status}）`)
  if (reply.kind === 'unreachable') throw new Error('云服务无法连接')
}

/** Hears whether any task runs, each time that one begins or ends. */
export function onTasksRunning(listener: (running: boolean) => void): void {
  listeners.add(listener)
}

function tellListeners(): void {
  for (const listener of listeners) listener(holders.size > 0)
}
