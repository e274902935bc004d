import type { TaskCheckpoint } from '../../../shared/agent/records'
import type { StoredRecord } from '../../../shared/hostApi/database'

const COLLECTION = 'agent_checkpoints'
const KEPT_MS = 7 * 24 * 60 * 60 * 1000
const MOST_KEPT = 50

type ShortCheckpoint = Pick<TaskCheckpoint, 'conversationId' | 'taskId' | 'savedAt'>

let turn: Promise<unknown> = Promise.resolve()

/** Snapshots from which tasks can go on, one for each conversation. The page keeps them for the agent. */
export const checkpointStore = {
  init(): void {
    hostApi.agent.onCheckpointSave((checkpoint) => void inTurn(() => save(checkpoint)))
    hostApi.agent.onCheckpointClear((key) => void checkpointStore.clear(key))
  },

  async get(key: string): Promise<TaskCheckpoint | null> {
    const record = await inTurn(() => hostApi.database.findById(COLLECTION, key))
    return (record as (StoredRecord & TaskCheckpoint) | null | undefined) ?? null
  },

  /** All that are kept, in short. Old ones are removed on the way. */
  async list(): Promise<ShortCheckpoint[]> {
    return (await inTurn(prune)) ?? []
  },

  async clear(key: string): Promise<void> {
    if (key) await inTurn(() => hostApi.database.delete(COLLECTION, key))
  },
}

/** One after the other, or a snapshot still on its way would outlive its clearing. A failure costs one snapshot. */
function inTurn<Answer>(run: () => Promise<Answer>): Promise<Answer | undefined> {
  const answer = turn.then(run).catch(() => undefined)
  turn = answer
  return answer
}

async function save(checkpoint: TaskCheckpoint): Promise<void> {
  const id = checkpoint.conversationId || checkpoint.taskId
  if (!id) return
  const record = { ...checkpoint, id, savedAt: Date.now() }
  if (!(await hostApi.database.update(COLLECTION, id, record)))
    await hostApi.database.create(COLLECTION, record)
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
