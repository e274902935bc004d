import { type CheckpointPart, completeRecord } from './checkpointRecord'
import type { Task } from '../Task'

/** Quick rounds share a record. By then the model has been asked for the next one, and nobody waits for it. */
const delayMs = 500

/** The page's record of a task, from which it can go on after a crash. */
export class Checkpoint {
  /** What was saved last and has not gone out yet. */
  private unsent?: CheckpointPart
  /** The loop is done with its work, but the task has yet to be judged. */
  private isToBeCleared = false

  constructor(private readonly task: Task) {}

  save(part: CheckpointPart): void {
    // A task inside another cannot be resumed by itself.
    if (!this.task.state || this.task.parent) return
    // A requirement is saved once more when its loop is done, which takes nothing back.
    if (!part.requirements) this.isToBeCleared = false
    if (!this.unsent) setTimeout(() => this.send(), delayMs)
    this.unsent = part
  }

  send(): void {
    const { unsent: part, task } = this
    if (!part || !task.state) return
    this.unsent = undefined
    try {
      task.page?.send('agent', 'onCheckpointSave', completeRecord(part, task.state))
    } catch (error) {
      console.warn('[Checkpoint] 保存断点失败:', error)
    }
  }

  /** While the pipeline runs, the record is only marked: it may be needed until the task's end is known. */
  clear(key: string): void {
    const { task } = this
    if (task.state || task.parent) this.isToBeCleared = true
    else task.page?.send('agent', 'onCheckpointClear', key || task.taskId)
  }

  /** After finalize: finished work needs no checkpoint, nor does work that the loop has given up. */
  settle(isCompleted: boolean): void {
    const { task } = this
    if (task.parent || !(isCompleted || this.isToBeCleared)) return
    this.unsent = undefined
    task.page?.send('agent', 'onCheckpointClear', task.state?.conversationId || task.taskId)
  }
}
