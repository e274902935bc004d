import type { TurnEnding } from '../../../../shared/agent/ending'
import type { TaskCheckpoint } from '../../../../shared/agent/records'
import type { RecordPage, RecordQuery } from '../../../../shared/hostApi/database'
import { type AgentState, hasSuccessor } from '../state/AgentState'
import type { Task } from '../Task'
import { checkpointOf } from './checkpointRecord'

/** The storage for checkpoints, with the task ids as keys. */
export interface CheckpointRecords {
  create(record: Record<string, unknown>): Promise<unknown>
  delete(key: string): Promise<unknown>
  findAll(query: RecordQuery): Promise<Pick<RecordPage, 'items'>>
}

/** Stores the state of a task so that it can resume after a crash. Saves in the background, one write at a time. */
export class Checkpoint {
  /** The key of the checkpoint that this task has resumed from. Deleted once the task has stored its own. */
  replaces?: string
  private next?: () => TaskCheckpoint
  private writing?: Promise<void>

  constructor(
    private readonly task: Task,
    readonly records?: CheckpointRecords,
  ) {}

  /** Settles when all saved data is written. */
  get stored(): Promise<void> {
    return this.writing ?? Promise.resolve()
  }

  /**
   * Stores the task's state with the calls of the current loop and with `changes`, such as folders that the user has
   * allowed. The state of a team role is stored under the id of its team.
   */
  save(changes?: Partial<AgentState>): void {
    const { state, calls, pageTaskId, signal } = this.task
    if (!state || signal.aborted) return
    const toolExecutions = [...state.toolExecutions, ...calls]
    this.next = () => checkpointOf({ ...state, ...changes, taskId: pageTaskId, toolExecutions })
    this.writing ??= this.write()
  }

  /**
   * Called at the end of a turn. Keeps the checkpoint of unfinished work, also of a team whose next role hasn't begun.
   * Finished work also deletes the conversation's older checkpoints, but a mere answer doesn't.
   */
  settle({ kind }: TurnEnding, isOver: boolean): void {
    const { pageTaskId, state } = this.task
    if (state && kind === 'waiting') {
      // The reply belongs to the role that has asked, not to an earlier one that has failed.
      return this.save({ rolesLeft: state.rolesLeft.slice(-1 - state.rolesAfter.length) })
    }
    if (state && hasSuccessor(state)) return this.save({ rolesLeft: state.rolesAfter })
    if (!isOver) return this.save()
    this.next = undefined
    for (const key of [pageTaskId, this.replaces]) if (key) this.clear(key)
    if (kind === 'done' && state?.conversationId) this.clearAll(state.conversationId).catch(warn)
  }

  private async clearAll(conversationId: string): Promise<void> {
    const { items = [] } = (await this.records?.findAll({ filters: { conversationId }, fields: [] })) ?? {}
    for (const { id } of items) this.clear(id)
  }

  clear(key: string): void {
    this.records?.delete(key).catch(warn)
  }

  /** Writes the latest state. Changes during a write are combined into the next one. */
  private async write(): Promise<void> {
    try {
      while (this.next) {
        const record = this.next()
        this.next = undefined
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

const warn = (error: unknown): void => console.warn('[Checkpoint] 清除断点失败:', error)
