/*
 * Checks how checkpoints are listed, pruned, imported and exchanged, with a real `RecordStore` in
 * a temporary folder. The fake `hostApi` passes the calls of `checkpointStore` on to it, so
 * sorting and filtering work on records that were really stored. Tests write their records
 * directly through `records`, and read them back there or through the store. Each test has its own
 * folder, which is deleted afterwards.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { RecordStore } from '../../../main/storage/records/recordStore'
import { createTestStorage } from '../../storage/testStorage'
import { checkpointStore } from './checkpointStore'

const DAY_MS = 24 * 60 * 60 * 1000

let folder: string
let records: ReturnType<RecordStore['collection']>
let storage: ReturnType<typeof createTestStorage>
beforeEach(() => {
  storage = createTestStorage()
  folder = mkdtempSync(join(tmpdir(), 'checkpoints-'))
  const store = new RecordStore(folder)
  records = store.collection('agent_checkpoints')
  // Passes on only the collection and the query, id or record. The further arguments that
  // `checkpointStore` gives to some calls are dropped.
  const database = {
    findAll: (name: string, query: object) => store.collection(name).findAll(query),
    findById: (name: string, id: string) => store.collection(name).findById(id),
    create: (name: string, record: Record<string, unknown>) => store.collection(name).create(record),
    delete: (name: string, id: string) => store.collection(name).delete(id),
  }
  vi.stubGlobal('hostApi', { database })
})
afterEach(() => {
  vi.unstubAllGlobals()
  rmSync(folder, { recursive: true })
})

const kept = async () => (await records.findAll()).items.map(({ id }) => id).toSorted()

it('keeps the newest fifty of the last seven days', async () => {
  const now = Date.now()
  // Record `new-50` is only 50 ms older than the newest, so it goes because of the number, not its
  // age.
  for (let at = 0; at < 51; at++) await records.create({ id: `new-${at}`, savedAt: now - at })
  await records.create({ id: 'old', savedAt: now - 8 * DAY_MS })
  // Without a date, a checkpoint counts as saved at 0 and is sorted last.
  await records.create({ id: 'undated' })
  await checkpointStore.init()
  const ids = await kept()
  expect(ids).toHaveLength(50)
  for (const gone of ['new-50', 'old', 'undated']) expect(ids).not.toContain(gone)
})

it('imports checkpoints of earlier versions unless there is a newer one', async () => {
  await records.create({ id: 'c1', taskId: 'newer', savedAt: Date.now() })
  const oldCheckpoints = [
    { conversationId: 'c1', taskId: 'a' },
    { taskId: 'b', goal: '写周报' },
    { goal: '无主' },
  ]
  // An object with the keys 0 to 2, of which the import uses only the values. The id is the
  // conversation's or else the task's: `c1` exists already, `b` is new, and the third has neither
  // and is skipped.
  storage.plain.set('agent_checkpoints', JSON.stringify(Object.fromEntries(oldCheckpoints.entries())))
  // The import runs before the pruning and dates its records to now, so they aren't deleted at
  // once as undated.
  await checkpointStore.init()
  expect(await kept()).toEqual(['b', 'c1'])
  expect(await checkpointStore.get('c1')).toMatchObject({ taskId: 'newer' })
  expect(storage.plain.has('agent_checkpoints')).toBe(false)
})

it('returns the newest checkpoint, and deletes and restores only those of withdrawn tasks', async () => {
  for (const [at, taskId] of ['old', 'new'].entries())
    await records.create({ id: taskId, taskId, conversationId: 'c1', savedAt: at + 1 })
  // Newer than both others, but in another conversation, so it must neither be the latest of `c1`
  // nor be withdrawn with its tasks.
  await records.create({ id: 'c2', taskId: 'former', conversationId: 'c2', savedAt: 9 })
  expect(await checkpointStore.latestOf('c1')).toMatchObject({ taskId: 'new' })
  expect(await checkpointStore.latestOf('c2')).toMatchObject({ taskId: 'former' })
  const gone = await checkpointStore.ofTasks('c1', ['new', 'former'])
  await checkpointStore.exchange('c1', { gone, returning: [] })
  expect(await checkpointStore.latestOf('c1')).toMatchObject({ taskId: 'old' })
  expect(await kept()).toEqual(['c2', 'old'])
  // The complete record returns with its old `savedAt` of 2, which makes it the latest again.
  await checkpointStore.exchange('c1', { gone: [], returning: gone })
  expect(await checkpointStore.latestOf('c1')).toMatchObject({ taskId: 'new' })
})
