import { cloudPaths } from '../../../shared/deployment'
import { askCloud } from './cloudClient'

/** The maximum number of parallel tasks while the cloud service is unreachable. Otherwise the service decides. */
const maxTasks = 4

/** The ids of the tasks that have a slot. */
const tasksWithSlot = new Set<string>()
const listeners = new Set<(running: boolean) => void>()

/** Thrown if the maximum number of parallel tasks is reached. */
export class SlotRefusedError extends Error {
  override readonly name = 'SlotRefusedError'
}

/** Reserves a slot for a task until `releaseTaskSlot` is called. Throws if none is free. */
export async function acquireTaskSlot(taskId: string): Promise<void> {
  if (tasksWithSlot.has(taskId)) return
  const reply = await askCloud(cloudPaths.taskSlots, { method: 'POST', body: { taskId } })
  if (reply.kind === 'refused' && reply.status < 500) {
    const reason = reply.error ?? `任务未能开始：云服务拒绝了请求（HTTP ${reply.status}）`
    throw reply.status === 429 ? new SlotRefusedError(reason) : new Error(reason)
  }
  if (reply.kind !== 'answer' && tasksWithSlot.size >= maxTasks)
    throw new SlotRefusedError(`同时运行的任务已达 ${maxTasks} 个，请等其中一个结束后再试`)
  tasksWithSlot.add(taskId)
  notifyListeners()
}

/** Releases the slot of a task. A second call has no effect. */
export async function releaseTaskSlot(taskId: string): Promise<void> {
  if (!tasksWithSlot.delete(taskId)) return
  notifyListeners()
  // Also sent if the request for the slot got no response, because the service may have counted it.
  const path = `${cloudPaths.taskSlots}/${encodeURIComponent(taskId)}`
  const reply = await askCloud(path, { method: 'DELETE', timeoutMs: 3_000 })
  if (reply.kind === 'refused') console.warn(`[TaskSlots] 云服务没有收回任务 ${taskId} 的名额`, reply.error)
}

/** Makes the cloud service charge the usage of a task. */
export async function settleAgentTask(taskId: string, title: string): Promise<void> {
  const reply = await askCloud(cloudPaths.settleTask, { method: 'POST', body: { taskId, title } })
  if (reply.kind === 'refused') throw new Error(reply.error ?? `云服务拒绝了结算（HTTP ${reply.status}）`)
  if (reply.kind === 'unreachable') throw new Error('云服务无法连接')
}

/** Calls the listener whenever a task starts or ends, with whether any task is running. */
export function onTasksRunning(listener: (running: boolean) => void): void {
  listeners.add(listener)
}

function notifyListeners(): void {
  for (const listener of listeners) listener(tasksWithSlot.size > 0)
}
