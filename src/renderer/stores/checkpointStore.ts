import type { TaskCheckpoint } from '../../shared/agent/records'
import type { StoredRecord } from '../../shared/hostApi/database'

const COLLECTION = 'agent_checkpoints'
const KEPT_MS = 7 * 24 * 60 * 60 * 1000
const MOST_KEPT = 50

let turn: Promise<unknown> = Promise.resolve()

/** Snapshots from which tasks can go on, one for each conversation. The page keeps them for the agent. */
export const checkpointStore = {
  init(): void {
    hostApi.agent.onCheckpointSave((checkpoint) => void inTurn(() => save(checkpoint)))
    hostApi.agent.onCheckpointClear((key) => void checkpointStore.clear(key))
    void inTurn(prune)
  },

  async get(key: string): Promise<TaskCheckpoint | null> {
    const record = await inTurn(() => hostApi.database.findById(COLLECTION, key))
    return (record as (StoredRecord & TaskCheckpoint) | null | undefined) ?? null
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

async function prune(): Promise<void> {
  const { items } = await hostApi.database.findAll(COLLECTION)
  const savedAt = (record: StoredRecord) => Number(record.savedAt ?? 0)
  const newest = items.toSorted((a, b) => savedAt(b) - savedAt(a))
  const isKept = (record: StoredRecord, at: number) =>
    at < MOST_KEPT && Date.now() - savedAt(record) <= KEPT_MS
  for (const { id } of newest.filter((record, at) => !isKept(record, at)))
    await hostApi.database.delete(COLLECTION, id)
}
