import type { TurnEnding } from '../../../../shared/agent/ending'
import type { TaskCheckpoint } from '../../../../shared/agent/records'
import type { RecordPage, RecordQuery } from '../../../../shared/hostApi/database'
import { type CheckpointPart, completeRecord } from './checkpointRecord'
import type { Task } from '../Task'

/** Where the records of all tasks lie, each under its task's id. */
export interface CheckpointRecords {
  create(record: Record<string, unknown>): Promise<unknown>
  delete(key: string): Promise<unknown>
  findAll(query: RecordQuery): Promise<Pick<RecordPage, 'items'>>
}

/** The record of a task from which it can go on after a crash. It is stored as soon as the task has come further. */
export class Checkpoint {
  /** The record of the task that this one goes on with. It goes as soon as there is a new one. */
  replaces?: string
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

  /**
   * Once a turn has ended: what is open can be taken up later. Finished work is taken for the end of what the
   * conversation had left open before, which a mere answer is not.
   */
  settle({ kind }: TurnEnding, isOver: boolean): void {
    const { taskId, state, parent } = this.task
    if (!isOver) return this.save({ taskId })
    this.next = undefined
    if (parent) return
    for (const key of [taskId, this.replaces]) if (key) this.clear(key)
    if (kind === 'done' && state?.conversationId) void this.clearAll(state.conversationId)
  }

  async clearAll(conversationId: string): Promise<void> {
    const { items = [] } = (await this.records?.findAll({ filters: { conversationId }, fields: [] })) ?? {}
    for (const { id } of items) this.clear(id)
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
        await this.records?.create({ ...record, id: record.taskId })
        if (this.replaces) this.clear(this.replaces)
        this.replaces = undefined
      }
    } catch (error) {
      console.warn('[Checkpoint] 保存断点失败:', error)
    } finally {
      this.writing = undefined
    }
  }
}
