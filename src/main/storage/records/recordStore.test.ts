/*
 * Runs the record store against real files in a temporary folder that is made before each test and
 * deleted after it. Opening another store on the same folder stands for a restart, because it
 * shares only the files with the first one. Some tests run once for each of the two file layouts.
 * Others start a second process and kill it, to see what a sudden end leaves on disk and what the
 * cleanup makes of it.
 */
import { mkdirSync, mkdtempSync, readFileSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startTestProcess } from '../../base/processes/testProcess'
import { RecordStore } from './recordStore'
import { removeUnfinishedWrites } from './removeUnfinishedWrites'

let folder: string
let store: RecordStore
/**
 * The first is stored as one array in a single file, the second as a folder with a file for each
 * record, so tests over both names cover both layouts.
 */
const kinds = ['notes', 'agent_tasks']

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'records-'))
  process.env.QUORVEL_USER_DATA = folder
  store = new RecordStore(join(folder, 'database'))
})
afterEach(() => {
  // Also runs after a failed test, so that a faked date doesn't reach the next one.
  vi.useRealTimers()
  delete process.env.QUORVEL_USER_DATA
  rmSync(folder, { recursive: true, force: true })
})

it.each(kinds)('loses no change of simultaneous writers (%s)', async (name) => {
  const records = store.collection(name)
  await records.create({ id: 'shared' })
  const ids = Array.from({ length: 30 }, (_, index) => `record-${index}`)
  // All 70 calls start without waiting for each other. The creation of a record is requested
  // before its deletion, so a deletion finds its record only if the queue keeps this order.
  await Promise.all([
    ...ids.map((id) => records.create({ id })),
    ...ids.map((id) => records.update('shared', { [id]: true })),
    ...ids.slice(0, 10).map((id) => records.delete(id)),
  ])
  const fresh = new RecordStore(join(folder, 'database')).collection(name)
  // The shared record and 30 others, less the 10 deleted ones: 1 + 30 - 10 = 21.
  expect((await fresh.findAll()).total).toBe(21)
  // Each update adds another field to the same record. If two of them read the same former state,
  // the later write would drop the field of the earlier one.
  expect(Object.keys((await fresh.findById('shared')) ?? {})).toEqual(expect.arrayContaining(ids))
})

it.each(kinds)('creates, replaces, updates and deletes (%s)', async (name) => {
  // Fakes only the date, so that timestamps are predictable while real timers go on.
  vi.useFakeTimers({ toFake: ['Date'], now: 1000 })
  const records = store.collection(name)
  const created = await records.create({ id: 'a', title: 'one', createdAt: 5, extra: 1 })
  expect(created).toEqual({ id: 'a', title: 'one', extra: 1, createdAt: iso(1000), updatedAt: iso(1000) })
  await records.create({ id: 'a', title: 'two' })
  // Creating a record under an existing id replaces it as a whole; nothing is merged.
  expect(await records.findById('a')).not.toHaveProperty('extra')

  vi.setSystemTime(2000)
  // The id in the patch is ignored, and the creation time stays that of the stored record.
  expect(await records.update('a', { id: 'b', done: true })).toEqual({
    id: 'a',
    title: 'two',
    done: true,
    createdAt: iso(1000),
    updatedAt: iso(2000),
  })
  expect(await records.update('b', {})).toBeNull()
  expect((await records.create({ title: 'unnamed' })).id).toMatch(/.{20}/)
  // The total counts all matches, not just the page. Record 'a' comes first in both layouts: it
  // was added first and has the earlier creation time.
  expect(await records.findAll({ limit: 1 })).toMatchObject({
    items: [{ id: 'a' }],
    total: 2,
    offset: 0,
    limit: 1,
  })
  expect(await records.delete('a')).toBe(true)
  expect(await records.delete('a')).toBe(false)
  expect(await records.findById('a')).toBeNull()
})

it('filters, sorts and pages', async () => {
  const records = store.collection('notes')
  for (const [id, size, kind] of [
    ['a', 10, 'x'],
    ['b', 9, 'x'],
    ['c', 100, 'y'],
    ['d', 100, 'x'],
  ])
    await records.create({ id, size, kind })
  // The filter leaves a (10), b (9) and d (100). Descending by number gives d, a, b, so offset 1
  // is a. Compared as text, the order would be b, d, a.
  const page = await records.findAll({
    filters: { kind: 'x' },
    sort: [{ field: 'size', order: 'desc' }],
    offset: 1,
    limit: 1,
    fields: ['size'],
  })
  expect(page).toEqual({ items: [{ id: 'a', size: 10 }], total: 3, offset: 1, limit: 1 })
})

it('keeps files inside its folder for any id or collection name, and a separate file for each id', async () => {
  const tasks = store.collection('agent_tasks')
  // The pairs would collide under simpler naming: 'Task' and 'task' on a disk that ignores case,
  // 'a/b' and 'a%2fb' if the percent sign were not encoded as well.
  const ids = ['../../escape', '..', '.', 'a/b', 'a%2fb', 'Task', 'task', '任务', 'x'.repeat(50)]
  for (const id of ids) await tasks.create({ id })
  expect((await tasks.findAll()).items.map(({ id }) => id).toSorted()).toEqual(ids.toSorted())
  // Lower case imitates a disk that ignores case: names that differ only in case would become one
  // entry of the set.
  const names = readdirSync(join(folder, 'database/agent_tasks')).map((name) => name.toLowerCase())
  expect(new Set(names).size).toBe(ids.length)
  for (const name of ['../notes', '', 'a/b', 'a.b'])
    expect(() => store.collection(name)).toThrow('无效的集合名称')
})

it('keeps a damaged collection under another name, and still reads tasks beside a damaged one', async () => {
  await store.collection('notes').create({ id: 'a' })
  const file = join(folder, 'database/notes.json')
  writeFileSync(file, '[{"id": "a"')
  expect((await store.collection('notes').findAll()).total).toBe(0)
  // This write must not destroy the damaged text, which is expected unchanged in the renamed file.
  await store.collection('notes').create({ id: 'b' })
  const kept = readdirSync(join(folder, 'database')).find((name) => name.includes('corrupt'))
  expect(readFileSync(join(folder, 'database', kept ?? ''), 'utf8')).toBe('[{"id": "a"')

  const tasks = store.collection('agent_tasks')
  await tasks.create({ id: 'a' })
  await tasks.create({ id: 'b' })
  writeFileSync(join(folder, 'database/agent_tasks/a.json'), '{')
  // With a file for each record, damage costs only the record concerned.
  expect((await tasks.findAll()).items.map(({ id }) => id)).toEqual(['b'])
})

it('keeps every confirmed record if the program is killed', async () => {
  // Every creation rewrites the whole growing array, which makes it likely that the kill
  // interrupts a write.
  const program = startTestProcess(`
    const { RecordStore } = await load('storage/records/recordStore')
    const notes = new RecordStore(${JSON.stringify(join(folder, 'database'))}).collection('notes')
    for (let id = 0; ; id++) console.log((await notes.create({ id: String(id), text: 'x'.repeat(20000) })).id)`)
  let answered = ''
  program.stdout?.on('data', (text) => (answered += text))
  await vi.waitFor(() => expect(answered.split('\n').length).toBeGreaterThan(20), 30_000)
  program.kill('SIGKILL')
  // The close event comes after the output has ended, so every id that was printed has been
  // counted.
  await new Promise((resolve) => program.once('close', resolve))
  const { total } = await store.collection('notes').findAll()
  // The last record may be stored although its id was not printed any more, so there can be more
  // records than answers.
  expect(total).toBeGreaterThanOrEqual(answered.trim().split('\n').length)
})

it('removes temporary files of a killed program, but none that are still in use', async () => {
  const tasks = join(folder, 'database/agent_tasks')
  await store.collection('agent_tasks').create({ id: 'a' })
  for (const name of ['b.json.tmp', 'c.json.tmp']) writeFileSync(join(tasks, name), '{')
  // Sets the file's time to one second after the epoch. The other temporary file keeps its current
  // time and therefore counts as in use.
  utimesSync(join(tasks, 'b.json.tmp'), 1, 1)
  await removeUnfinishedWrites(folder)
  expect(readdirSync(tasks).toSorted()).toEqual(['a.json', 'c.json.tmp'])
})

it('removes the temporary file of a killed program beside a file of the user', async () => {
  const project = join(folder, 'project')
  mkdirSync(project)
  // The large text keeps each temporary file on disk long enough for the check every millisecond
  // to notice it.
  const program = startTestProcess(`
    const { writeWhole } = await load('base/files/writeWhole')
    const text = Buffer.alloc(50_000_000)
    for (;;) await writeWhole(${JSON.stringify(join(project, 'notes.md'))}, text)`)
  const temporary = () => readdirSync(project).filter((name) => name.endsWith('.tmp'))
  await vi.waitFor(() => expect(temporary()).toHaveLength(1), { timeout: 30_000, interval: 1 })
  program.kill('SIGKILL')
  await new Promise((resolve) => program.once('close', resolve))
  // Both files get the same old time, so age can't tell them apart. Only the one that the killed
  // program wrote may go.
  for (const name of [...temporary(), 'own.tmp']) {
    writeFileSync(join(project, name), '')
    utimesSync(join(project, name), 1, 1) // older than this run of the program
  }
  await removeUnfinishedWrites(folder)
  expect(temporary()).toEqual(['own.tmp'])
})

function iso(time: number): string {
  return new Date(time).toISOString()
}
