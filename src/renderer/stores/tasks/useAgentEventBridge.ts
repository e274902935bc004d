import { useEffect } from 'react'
import type { AgentEvent } from '../../../shared/agent/events'
import type { PendingToolApproval } from '../../../shared/agent/work'
import { nextFrame } from '../nextFrame'
import { addToolApproval } from './agentTask'
import { useTaskStore } from './useTaskStore'

let isReceiving = false
let queuedEvents: AgentEvent[] = []
let stopWaiting: (() => void) | undefined

/** Receives the agent's events, from the first use until the page is closed. */
export const useAgentEventBridge = () => useEffect(receiveEvents, [])

/** Batches incoming events and applies them once per frame. */
function receiveEvents(): void {
  if (isReceiving || !window.hostApi) return
  isReceiving = true
  hostApi.agent.onEvent((event) => {
    queuedEvents.push(event)
    stopWaiting ??= nextFrame(flushAgentEvents)
  })
  hostApi.agent.onPendingToolApproval((approval) => void showApproval(approval))
  hostApi.agent.onTaskMoved((id) => void useTaskStore.getState().reloadMovedTask(id))
  void loadRunningTasks().catch(() => {}) // the tasks are then loaded with their conversations
}

/** Loads the running tasks after the page has been reloaded. */
async function loadRunningTasks(): Promise<void> {
  const { taskIds } = await hostApi.agent.listRunning()
  await useTaskStore.getState().loadTasks(taskIds)
  // Those that arrived before their task was loaded could not be shown.
  for (const approval of await hostApi.agent.listApprovals()) void showApproval(approval)
}

async function showApproval(approval: PendingToolApproval): Promise<void> {
  flushAgentEvents()
  // A server can need a connection long after its task has ended.
  if (approval.isConnection) await useTaskStore.getState().loadTasks([approval.taskId])
  useTaskStore.getState().changeTask(approval.taskId, (task) => addToolApproval(task, approval))
}

/** Applies all events that have arrived, without waiting for the next frame. */
export function flushAgentEvents(): void {
  stopWaiting?.()
  stopWaiting = undefined
  const events = queuedEvents
  queuedEvents = []
  if (events.length > 0) useTaskStore.getState().applyEvents(events)
}
