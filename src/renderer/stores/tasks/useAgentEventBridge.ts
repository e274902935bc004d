import { useEffect } from 'react'
import type { AgentEvent } from '../../../shared/agent/events'
import { nextFrame } from '../nextFrame'
import { addToolApproval } from './agentTask'
import { useTaskStore } from './useTaskStore'

let isReceiving = false
let gathered: AgentEvent[] = []
let stopWaiting: (() => void) | undefined

/** Takes in what the agent sends, from the first chat window on for as long as the page lives. */
export const useAgentEventBridge = () => useEffect(receiveEvents, [])

/** However much comes, once a frame. */
function receiveEvents(): void {
  if (isReceiving || !window.hostApi) return
  isReceiving = true
  hostApi.agent.onEvent((event) => {
    gathered.push(event)
    stopWaiting ??= nextFrame(flushAgentEvents)
  })
  hostApi.agent.onPendingToolApproval((approval) => {
    flushAgentEvents()
    useTaskStore.getState().changeTask(approval.taskId, (task) => addToolApproval(task, approval))
  })
  hostApi.agent.onTaskMoved((id) => void useTaskStore.getState().takeOver(id))
  void takeUpRunning().catch(() => {}) // then each is read when its conversation is opened
}

/** A page that was loaded again knows nothing of the tasks that go on. */
async function takeUpRunning(): Promise<void> {
  const { taskIds } = await hostApi.agent.listRunning()
  await useTaskStore.getState().loadTasks(taskIds)
}

/** For whoever must see all that has arrived so far. */
export function flushAgentEvents(): void {
  stopWaiting?.()
  stopWaiting = undefined
  const events = gathered
  gathered = []
  if (events.length > 0) useTaskStore.getState().takeEvents(events)
}
