import { create } from 'zustand'
import type { TaskCheckpoint } from '../../../shared/agent/records'
import type { StoredRecord } from '../../../shared/hostApi/database'
import { isRecord, parseList, parseRecord, textOf } from '../../../shared/record'

const COLLECTION = 'agent_checkpoints'
const KEPT_MS = 7 * 24 * 60 * 60 * 1000
const MAX_KEPT = 50

export type StoredCheckpoint = StoredRecord & TaskCheckpoint

export type ListedCheckpoint = Pick<TaskCheckpoint, 'taskId' | 'goal' | 'savedAt' | 'conversationId'> & {
  id: string
}

/** The latest checkpoints of the conversations that have been checked. */
const useFound = create<Partial<Record<string, ListedCheckpoint>>>()(() => ({}))

/**
 * Returns the checkpoint from which a conversation can continue, as found by the last `checkpointStore.refresh`.
 */
export const useCheckpoint = (conversationId: string): ListedCheckpoint | undefined =>
  useFound((found) => found[conversationId])

/** Checkpoints from which tasks can continue, by task id. The agent stores them while it works. */
export const checkpointStore = {
  async get(id: string): Promise<StoredCheckpoint | null> {
    const record = await hostApi.database.findById(COLLECTION, id).catch(() => null)
    return record as StoredCheckpoint | null
  },

  /** Returns the latest checkpoint of a conversation. */
  async latestOf(conversationId: string): Promise<TaskCheckpoint | null> {
    const [latest] = await this.list(conversationId)
    return latest ? this.get(latest.id) : null
  },

  /** Checks whether a conversation has a checkpoint, and updates `useCheckpoint`. */
  async refresh(conversationId: string): Promise<void> {
    const [latest] = await this.list(conversationId)
    useFound.setState({ [conversationId]: latest })
  },

  /** Lists all checkpoints or those of one conversation, the newest first. */
  async list(conversationId?: string): Promise<ListedCheckpoint[]> {
    const { items } = await hostApi.database
      .findAll(COLLECTION, {
        fields: ['goal', 'savedAt', 'taskId', 'conversationId'],
        ...(conversationId !== undefined && { filters: { conversationId } }),
      })
      .catch(() => ({ items: [] }))
    const found = items.map(({ id, taskId, goal, savedAt, conversationId }) => ({
      ...{ id, taskId: textOf(taskId), goal: textOf(goal), conversationId: textOf(conversationId) },
      savedAt: Number(savedAt) || 0,
    }))
    return found.toSorted((a, b) => b.savedAt - a.savedAt)
  },

  async clear(id: string): Promise<void> {
    const found = Object.entries(useFound.getState()).filter(([, checkpoint]) => checkpoint?.id === id)
    useFound.setState(Object.fromEntries(found.map(([conversationId]) => [conversationId, undefined])))
    await hostApi.database.delete(COLLECTION, id).catch(() => {}) // old checkpoints are deleted automatically
  },

  /** Reads the complete checkpoints of some tasks of a conversation. */
  async ofTasks(conversationId: string, taskIds: string[]): Promise<StoredCheckpoint[]> {
    if (taskIds.length === 0) return []
    const found = (await this.list(conversationId)).filter(({ taskId }) => taskIds.includes(taskId))
    const records = await Promise.all(found.map(({ id }) => this.get(id)))
    return records.filter((record) => record !== null)
  },

  /** Deletes the checkpoints of withdrawn messages, and stores those of restored ones. */
  async exchange(
    conversationId: string,
    { gone, returning }: Record<'gone' | 'returning', StoredCheckpoint[]>,
  ): Promise<void> {
    for (const { id } of gone) await this.clear(id)
    for (const record of returning) await hostApi.database.create(COLLECTION, record, []).catch(() => {})
    await this.refresh(conversationId)
  },

  /** Called once after the start. Moves checkpoints of earlier versions and deletes old ones. */
  async init(): Promise<void> {
    await importOldCheckpoints().catch(() => {})
    await prune().catch(() => {})
  },
}

async function prune(): Promise<void> {
  const { items } = await hostApi.database.findAll(COLLECTION, { fields: ['savedAt'] })
  const newest = (items as (StoredRecord & { savedAt?: number })[]).toSorted(
    (a, b) => (b.savedAt ?? 0) - (a.savedAt ?? 0),
  )
  const kept = newest.slice(0, MAX_KEPT).filter(({ savedAt = 0 }) => Date.now() - savedAt <= KEPT_MS)
  for (const { id } of newest.slice(kept.length)) await hostApi.database.delete(COLLECTION, id)
}

/** Moves checkpoints from localStorage, where earlier versions stored them under one key. */
async function importOldCheckpoints(): Promise<void> {
  const text = localStorage.getItem(COLLECTION)
  if (text === null) return
  for (const record of Object.values(parseRecord(text) ?? parseList(text))) {
    const id = isRecord(record) && (record.conversationId || record.taskId)
    if (!id || (await hostApi.database.findById(COLLECTION, String(id), []))) continue
    await hostApi.database.create(COLLECTION, { ...(record as object), id, savedAt: Date.now() })
  }
  localStorage.removeItem(COLLECTION)
}
