import { create } from 'zustand'
import type { TaskCheckpoint } from '../../../shared/agent/records'
import type { StoredRecord } from '../../../shared/hostApi/database'
import { isRecord, parseList, parseRecord, textOf } from '../../../shared/record'

const COLLECTION = 'agent_checkpoints'
const KEPT_MS = 7 * 24 * 60 * 60 * 1000
const MOST_KEPT = 50

const SHORT_FIELDS = ['taskId', 'goal'] satisfies (keyof TaskCheckpoint)[]
type ShortCheckpoint = Pick<TaskCheckpoint, (typeof SHORT_FIELDS)[number]>

/** `id` is the conversation's. */
export type ListedCheckpoint = Pick<TaskCheckpoint, 'taskId' | 'goal' | 'savedAt'> & { id: string }

/** What stands of the conversations that were looked at. */
const useFound = create<Partial<Record<string, ShortCheckpoint>>>()(() => ({}))

/** What a conversation's task could go on from when `checkpointStore.look` was called last. */
export const useCheckpoint = (key: string): ShortCheckpoint | undefined => useFound((found) => found[key])

/** Snapshots from which tasks can go on, one for each conversation. The agent stores them as it works. */
export const checkpointStore = {
  async get(key: string): Promise<TaskCheckpoint | null> {
    const record = await hostApi.database.findById(COLLECTION, key).catch(() => null)
    return record as (StoredRecord & TaskCheckpoint) | null
  },

  /** Reads in short whether there is one. */
  async look(key: string): Promise<void> {
    const record = await hostApi.database.findById(COLLECTION, key, SHORT_FIELDS).catch(() => null)
    useFound.setState({ [key]: (record as (StoredRecord & ShortCheckpoint) | null) ?? undefined })
  },

  /** All that stand, the newest first. */
  async list(): Promise<ListedCheckpoint[]> {
    const { items } = await hostApi.database
      .findAll(COLLECTION, { fields: ['goal', 'savedAt', 'taskId'] })
      .catch(() => ({ items: [] }))
    const found = items.map(({ id, taskId, goal, savedAt }) => ({
      ...{ id, taskId: textOf(taskId), goal: textOf(goal) },
      savedAt: Number(savedAt) || 0,
    }))
    return found.toSorted((a, b) => b.savedAt - a.savedAt)
  },

  async clear(key: string): Promise<void> {
    useFound.setState({ [key]: undefined })
    await hostApi.database.delete(COLLECTION, key).catch(() => {}) // old ones go by themselves
  },

  /** Once after the start: takes over what earlier releases kept, and removes what is too old. */
  async init(): Promise<void> {
    await takeFormer().catch(() => {})
    await prune().catch(() => {})
  },
}

async function prune(): Promise<void> {
  const { items } = await hostApi.database.findAll(COLLECTION, { fields: ['savedAt'] })
  const newest = (items as (StoredRecord & { savedAt?: number })[]).toSorted(
    (a, b) => (b.savedAt ?? 0) - (a.savedAt ?? 0),
  )
  const kept = newest.slice(0, MOST_KEPT).filter(({ savedAt = 0 }) => Date.now() - savedAt <= KEPT_MS)
  for (const { id } of newest.slice(kept.length)) await hostApi.database.delete(COLLECTION, id)
}

/** They stood in the page's plain storage, all under one name. */
async function takeFormer(): Promise<void> {
  const text = localStorage.getItem(COLLECTION)
  if (text === null) return
  for (const record of Object.values(parseRecord(text) ?? parseList(text))) {
    const id = isRecord(record) && (record.conversationId || record.taskId)
    if (!id || (await hostApi.database.findById(COLLECTION, String(id), []))) continue
    await hostApi.database.create(COLLECTION, { ...(record as object), id, savedAt: Date.now() })
  }
  localStorage.removeItem(COLLECTION)
}
