/*
 * Runs the store with its real worker on real folders. The tests share one temporary directory and
 * one store, whose history lies inside that directory, so they build on each other's state and the
 * last one closes the store they share. Each test is skipped unless the built worker exists.
 */
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { SnapshotStore } from './SnapshotStore'

const top = realpathSync(mkdtempSync(join(tmpdir(), 'snapshot-store-')))
const store = new SnapshotStore(join(top, 'data/history'))
afterAll(() => {
  store.close()
  rmSync(top, { recursive: true })
})

/** A complete test run builds the worker first. */
const isBuilt = existsSync('out/main/snapshots.worker.js')

it.skipIf(!isBuilt)('serves several tasks at once, also with names that are no valid text', async () => {
  const folders = ['a', 'b', 'c'].map((name) => join(top, name))
  const changed = await Promise.all(
    folders.map(async (folder) => {
      mkdirSync(folder)
      // The byte 0xff never occurs in UTF-8 and 0x0a is a line break, so this name survives only
      // if paths travel as bytes.
      const odd = Buffer.concat([Buffer.from(`${folder}/`), Buffer.from([0xff, 0x0a])])
      writeFileSync(odd, 'x')
      const snapshot = await store.take([folder])
      rmSync(odd)
      const changes = await store.changesSince(snapshot)
      return changes.map(({ path, kind }) => [kind, Buffer.from(path).equals(odd)])
    }),
  )
  expect(changed).toEqual([[['deleted', true]], [['deleted', true]], [['deleted', true]]])
  await store.prune({ needed: [], since: Date.now() })
})

it.skipIf(!isBuilt)('lets a command run if no snapshot can be stored, and reports that', async () => {
  writeFileSync(join(top, 'file'), '')
  // A regular file stands where a parent folder is needed, so the history can't be created.
  const blocked = new SnapshotStore(join(top, 'file/snapshots'))
  const snapshot = await blocked.take([top])
  expect(snapshot.problems).toEqual([expect.stringContaining('没有留下快照，改动无法撤销：')])
  expect(await blocked.changesSince(snapshot)).toEqual([])
  blocked.close()
})

it.skipIf(!isBuilt)('settles all requests when it closes, and can be used again', async () => {
  const snapshot = await store.take([top])
  // Not awaited, so that the request is still pending when `close` rejects it; `take` turns that
  // rejection into one problem.
  const cut = store.take([top])
  store.close()
  expect((await cut).problems).toHaveLength(1)
  expect(await store.changesSince(snapshot)).toEqual([])
})
