/*
 * Runs the cache of file snapshots against real files in a temporary folder, then against made-up
 * paths where only the limits matter. The tests share the one exported cache, so conversations
 * from an earlier test are still in it; each test therefore uses ids of its own.
 */
import { mkdtemp, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { getFileMtimeMs, taskFileCache } from './taskFileCache'

let folder = ''
const file = (name: string) => join(folder, name)
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'files-'))
  for (const name of ['a.ts', 'b.ts']) await writeFile(file(name), name)
})
afterAll(() => rm(folder, { recursive: true, force: true }))

const snapshot = async (path: string) => ({
  content: 'x',
  mtimeMs: (await getFileMtimeMs(path)) ?? 0,
})

test('a conversation keeps its snapshots, except those of changed or deleted files', async () => {
  // 'gone.ts' was never written, so its time is stored as 0, which differs from the null that
  // `get` finds.
  for (const name of ['a.ts', 'b.ts', 'gone.ts'])
    taskFileCache.set('c', file(name), await snapshot(file(name)))
  const map = await taskFileCache.get('c')
  expect([...map.keys()]).toEqual([file('a.ts'), file('b.ts')])
  await utimes(file('a.ts'), 1, 1)
  expect(await taskFileCache.get('c')).toBe(map)
  expect([...map.keys()]).toEqual([file('b.ts')])
})

test('the cache drops the oldest snapshots and the least recently used conversations', async () => {
  const entry = { content: '', mtimeMs: 0 }
  const first = await taskFileCache.get('first')
  for (let i = 0; i < 201; i += 1) taskFileCache.set('first', `/${i}`, entry)
  expect(first.size).toBe(200)
  expect(first.has('/0')).toBe(false)
  for (let i = 0; i < 9; i += 1) taskFileCache.set(`other-${i}`, '/x', entry)
  // This read also moves 'first' to the end of the order. Without it, 'first' would be the oldest
  // of ten conversations and the next `set` would drop it.
  expect(await taskFileCache.get('first')).toBe(first)
  taskFileCache.set('one more', '/x', entry)
  expect(await taskFileCache.get('first')).toBe(first)
  expect(await taskFileCache.get('')).not.toBe(await taskFileCache.get(''))
})

test('the cache drops the oldest texts if all are too long, but still knows the files', async () => {
  const content = 'x'.repeat(4_000_000)
  for (const id of ['one', 'two', 'three']) taskFileCache.set(id, '/long', { content, mtimeMs: 1 })
  // `all` doesn't look at the disk, whereas `get` would remove these made-up paths. Counting from
  // the latest, the texts add up to 4, 8 and 12 million, so only 'one' exceeds the limit of 10
  // million.
  const kept = ['one', 'two', 'three'].map((id) => taskFileCache.all(id).get('/long'))
  expect(kept.map((snapshot) => snapshot?.content.length)).toEqual([0, 4_000_000, 4_000_000])
  expect(kept[0]?.mtimeMs).toBe(1)
})
