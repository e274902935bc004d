import type { Unsubscribe } from '../../../shared/result'
import { currentTask, pageTaskId } from '../../base/program/taskContext'
import type { AgentState } from './state'
import { type CheckpointPart, completeRecord } from './checkpointRecord'
import { pageOf } from './running'

interface Source {
  state(): AgentState
  /** What was saved last and has not gone out yet. */
  unsent?: CheckpointPart
  /** The loop is done with its work, but the task has yet to be judged. */
  isToBeCleared: boolean
}

const sources = new Map<string, Source>()

/** From now on checkpoints of this task are completed from its state. */
export function keepCheckpoints(taskId: string, state: () => AgentState): Unsubscribe {
  const source: Source = { state, isToBeCleared: false }
  sources.set(taskId, source)
  currentTask()?.signal.addEventListener('abort', () => send(source), { once: true }) // the page looks for it at once
  return () => {
    send(source)
    if (sources.get(taskId) === source) sources.delete(taskId)
  }
}

/** Quick rounds share a record. By then the model has been asked for the next one, and nobody waits for it. */
const patienceMs = 500

/** Hands the page what is needed to go on with the task after a crash. */
export function saveCheckpoint(part: CheckpointPart): void {
  const source = sources.get(part.taskId)
  // A task inside another cannot be resumed by itself.
  if (!source || pageTaskId(part.taskId) !== part.taskId) return
  // A requirement is saved once more when its loop is done, which takes nothing back.
  if (!part.requirements) source.isToBeCleared = false
  if (!source.unsent) setTimeout(send, patienceMs, source)
  source.unsent = part
}

function send(source: Source): void {
  const part = source.unsent
  if (!part) return
  source.unsent = undefined
  try {
    pageOf(part.taskId)?.send('agent', 'onCheckpointSave', completeRecord(part, source.state()))
  } catch (error) {
    console.warn('[Checkpoint] 保存断点失败:', error)
  }
}

/** While a task runs, its checkpoint is only marked: it may be needed until the task's end is known. */
export function clearCheckpoint(key: string): void {
  const task = currentTask()
  const source = task && sources.get(task.taskId)
  if (source) source.isToBeCleared = true
  else if (task) pageOf(task.taskId)?.send('agent', 'onCheckpointClear', key || task.taskId)
}

/** After finalize: finished work needs no checkpoint, nor does work that the loop has given up. */
export function settleCheckpoint(taskId: string, isCompleted: boolean): void {
  const source = sources.get(taskId)
  if (!source || pageTaskId(taskId) !== taskId || !(isCompleted || source.isToBeCleared)) return
  source.unsent = undefined
  pageOf(taskId)?.send('agent', 'onCheckpointClear', source.state().conversationId || taskId)
}
