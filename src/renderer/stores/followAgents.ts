import type { AgentEvent } from '../../shared/agent/events'
import { withApproval } from './agentTasks'
import { checkpointStore } from './checkpointStore'
import { useTaskStore } from './useTaskStore'

/** A hidden page draws no frames, but its tasks go on. */
const LONGEST_WAIT_MS = 200

let isFollowing = false
let events: AgentEvent[] = []
let stopWaiting: (() => void) | undefined

/** Takes in what the agent sends for as long as the page lives: however much comes, once a frame. */
export function followAgents(): void {
  if (isFollowing || !window.hostApi) return
  isFollowing = true
  hostApi.agent.onEvent((event) => {
    events.push(event)
    stopWaiting ??= nextFrame(takeGathered)
  })
  hostApi.agent.onPendingToolApproval((approval) => {
    takeGathered()
    useTaskStore.getState().changeTask(approval.taskId, (task) => withApproval(task, approval))
  })
  checkpointStore.init()
  void takeUpRunning().catch(() => {}) // then each is read when its conversation is opened
}

/** A page that was loaded again knows nothing of the tasks that go on. */
async function takeUpRunning(): Promise<void> {
  const { taskIds } = await hostApi.agent.listRunning()
  await useTaskStore.getState().loadTasks(taskIds)
}

/** For whoever must see all that has arrived so far. */
export function takeGathered(): void {
  stopWaiting?.()
  stopWaiting = undefined
  const gathered = events
  events = []
  if (gathered.length > 0) useTaskStore.getState().takeEvents(gathered)
}

function nextFrame(run: () => void): () => void {
  const frame = requestAnimationFrame(run)
  const timer = setTimeout(run, LONGEST_WAIT_MS)
  return () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }
}
