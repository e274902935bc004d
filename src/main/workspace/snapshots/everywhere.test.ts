/*
 * Calls `SnapshotFolders` directly, without a worker, on a small tree that is rebuilt for each
 * test. The helper deletes a path between a snapshot and the comparison, then lists what could be
 * restored. Its results are relative, sorted and use "/", so the expected lists hold on every
 * system.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, relative, sep } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { usualLimits } from './limits'
import { SnapshotFolders } from './SnapshotFolders'

// These tests need neither a shell nor links, so they also run on Windows, where paths have other separators.

let top: string
const at = (name: string) => join(top, name)
beforeEach(() => {
  top = realpathSync.native(mkdtempSync(join(tmpdir(), 'snapshots-')))
  for (const name of ['a.txt', '资料/旧 的/b.txt', '资料/c.txt', 'web/dist/own.txt', 'web/.gitignore']) {
    mkdirSync(dirname(at(name)), { recursive: true })
    // The text matters in `web/.gitignore`, where it is a pattern that makes `web/dist` an ignored
    // build result.
    writeFileSync(at(name), 'dist')
  }
})
afterEach(() => rmSync(top, { recursive: true, force: true }))

/** Takes a snapshot, deletes a path, and returns the changes that can be undone. */
function deletedWith(snapshots: SnapshotFolders, name: string): string[] {
  const snapshot = snapshots.take([top], [at(name)], [at(name)])
  rmSync(at(name), { recursive: true })
  const changes = snapshots.changesSince(snapshot)
  const isKept = changes.filter(({ before }) => before && 'copy' in before && before.copy !== undefined)
  return isKept.map(({ path }) => relative(top, String(path)).replaceAll(sep, '/')).toSorted()
}

it('keeps named files in subfolders of a folder that is too large', () => {
  // The tree has five files, so a limit of 2 makes it too large and only named paths are recorded.
  const snapshots = new SnapshotFolders(at('data/history'), { ...usualLimits, folderFiles: 2 })
  expect(snapshots.findUnkept([top], [at('资料/旧 的/b.txt')])).toEqual([[]])
  expect(deletedWith(snapshots, '资料/旧 的/b.txt')).toEqual(['资料/旧 的/b.txt'])
})

it('keeps deleted build results in subfolders, and never the program’s own data', () => {
  const snapshots = new SnapshotFolders(at('data/history'))
  writeFileSync(at('data/settings.json'), '{}')
  // `web/dist` is listed as one entry, without `own.txt`; `web` itself is missing because its
  // earlier state has no copy.
  expect(deletedWith(snapshots, 'web')).toEqual(['web/.gitignore', 'web/dist'])
  expect(deletedWith(snapshots, 'data/settings.json')).toEqual([])
})
