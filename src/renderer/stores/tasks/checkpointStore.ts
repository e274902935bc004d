import type { TaskCheckpoint } from '../../../shared/agent/records'
import type { StoredRecord } from '../../../shared/hostApi/database'

const COLLECTION = 'agent_checkpoints'
const KEPT_MS = 7 * 24 * 60 * 60 * 1000
const MOST_KEPT = 50

type ShortCheckpoint = Pick<TaskCheckpoint, 'conversationId' | 'taskId' | 'savedAt'>

/** Snapshots from which tasks can go on, one for each conversation. The agent stores them as it works. */
export const checkpointStore = {
  async get(key: string): Promise<TaskCheckpoint | null> {
    const record = await hostApi.database.findById(COLLECTION, key).catch(() => null)
    return record as (StoredRecord & TaskCheckpoint) | null
  },

  async clear(key: string): Promise<void> {
    await hostApi.database.delete(COLLECTION, key).catch(() => {}) // old ones go by themselves
  },

  /** All that are kept, in short. Old ones are removed on the way. */
  async list(): Promise<ShortCheckpoint[]> {
    return prune().catch(() => [])
  },
}

async function prune(): Promise<ShortCheckpoint[]> {
  const fields: (keyof TaskCheckpoint)[] = ['conversationId', 'taskId', 'savedAt']
  const { items } = await hostApi.database.findAll(COLLECTION, { fields })
  const records = items as (StoredRecord & ShortCheckpoint)[]
  const newest = records.toSorted((a, b) => (b.savedAt || 0) - (a.savedAt || 0))
  const kept = newest.slice(0, MOST_KEPT).filter(({ savedAt = 0 }) => Date.now() - savedAt <= KEPT_MS)
  for (const { id } of newest.slice(kept.length)) await hostApi.database.delete(COLLECTION, id)
  return kept
}
