import type { TaskCheckpoint } from '../../../../shared/agent/records'
import { type CheckpointPart, checkpointKey, completeRecord } from './checkpointRecord'
import type { Task } from '../Task'

/** Where the records of all tasks lie, each under the id of its conversation, else of its task. */
export interface CheckpointRecords {
  create(record: Record<string, unknown>): Promise<unknown>
  delete(key: string): Promise<unknown>
}

/** The record of a task from which it can go on after a crash. It is stored as soon as the task has come further. */
export class Checkpoint {
  private next?: () => TaskCheckpoint
  private writing?: Promise<void>

  constructor(
    private readonly task: Task,
    private readonly records?: CheckpointRecords,
  ) {}

  /** Settles when all that was saved is stored. */
  get stored(): Promise<void> {
    return this.writing ?? Promise.resolve()
  }

  save(part: CheckpointPart): void {
    const { state, parent, signal } = this.task
    // A task inside another cannot be resumed by itself.
    if (!state || parent || signal.aborted) return
    this.next = () => completeRecord(part, state)
    this.writing ??= this.write()
  }

  /** Once a turn has ended: what is open can be taken up later, and all else needs no record. */
  settle(isOver: boolean): void {
    const { taskId, state, parent } = this.task
    if (!isOver) return this.save({ taskId })
    this.next = undefined
    if (!parent) this.clear(state?.conversationId || taskId)
  }

  clear(key: string): void {
    this.records?.delete(key).catch((error: unknown) => console.warn('[Checkpoint] 清除断点失败:', error))
  }

  /** Whatever has come meanwhile goes into one record. */
  private async write(): Promise<void> {
    try {
      for (let { next } = this; next; { next } = this) {
        this.next = undefined
        const record = next()
        await this.records?.create({ ...record, id: checkpointKey(record) })
      }
    } catch (error) {
      console.warn('[Checkpoint] 保存断点失败:', error)
    } finally {
      this.writing = undefined
    }
  }
}
