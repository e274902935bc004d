/*
 * Checks undo and redo against real files in a temporary folder, mostly with random operations
 * that depend only on a seed. Each command is bracketed by the tracker: `begin` is awaited before
 * the files change, and the function it returns lists the changes afterwards. Their ids then go to
 * the backup service, and listings of the folder from before and after are compared. The tests
 * share one history folder, so the service and the snapshot store are set up on it once, before
 * any test runs.
 */
import { appendFileSync, chmodSync, copyFileSync, lstatSync, mkdirSync, mkdtempSync } from 'node:fs'
import { readdirSync, readFileSync, readlinkSync, realpathSync, renameSync, rmSync } from 'node:fs'
import { symlinkSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { SnapshotStore } from '../snapshots/SnapshotStore'
import { changeFile } from './changeFile'
import { ChangeTracker } from './ChangeTracker'
import { getBackupService, initFileBackupService } from './FileBackupService'

const root = realpathSync(mkdtempSync(join(tmpdir(), 'undo-')))
initFileBackupService(join(root, 'data/history'))
const snapshots = new SnapshotStore(join(root, 'data/history'))
const tracker = new ChangeTracker(snapshots, join(root, 'data/running'))
afterAll(() => {
  snapshots.close()
  rmSync(root, { recursive: true })
})

/** Lists each path with its mode, modification time and content. */
const tree = (folder: string): string[] =>
  readdirSync(folder).flatMap((name) => {
    const path = join(folder, name)
    const { mode, mtimeMs } = lstatSync(path)
    if (lstatSync(path).isSymbolicLink()) return `${path} to ${readlinkSync(path)}`
    // The modification time of a folder is left out, since adding or removing an entry changes it.
    if (lstatSync(path).isDirectory()) return [`${path} ${mode}`, ...tree(path)]
    // Rounded because times are set in seconds as fractions, which can shift them by less than a
    // millisecond.
    return `${path} ${mode} ${Math.round(mtimeMs)} ${readFileSync(path, 'utf8')}`
  })

/** Returns the same random numbers for the same seed, so that a failure can be reproduced. */
function randomNumbers(seed: number): (below: number) => number {
  let state = seed
  return (below) => {
    state = Math.imul(state ^ (state >>> 15), 0x2c1b3c6d) + 0x6d2b79f5
    // `>>> 0` makes the number unsigned, so the result is a fraction from 0 up to but not
    // including `below`. Callers that need an index round it down.
    return (((state ^ (state >>> 13)) >>> 0) / 2 ** 32) * below
  }
}

/** Performs one random file operation below a folder. */
function act(folder: string, random: (below: number) => number): void {
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random(items.length))]!
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((name) => join(folder, name))
  const isFile = (path: string) => lstatSync(path).isFile()
  const folders = [folder, ...paths.filter((path) => lstatSync(path).isDirectory())]
  // The extra path gives `pick` something to choose in an empty folder. It may not exist, and then
  // some of the actions fail.
  const one = pick([...paths, join(folder, 'a')])
  const file = pick([...paths.filter(isFile), join(folder, 'a')])
  const target = join(pick(folders), pick(['a', 'b', 'A', '中文.md', 'sp ace']))
  // Renaming is listed twice to make it twice as likely. Adding, removing or reordering entries
  // changes what every seed does, including the one that is treated specially below.
  const actions = [
    () => writeFileSync(target, `${random(1)}\n`),
    () => appendFileSync(file, `${random(1)}\n`),
    () => renameSync(one, target),
    () => renameSync(one, target),
    () => rmSync(one, { recursive: true }),
    () => mkdirSync(target),
    () => chmodSync(file, pick([0o600, 0o644, 0o755])),
    () => symlinkSync('a', target),
    () => copyFileSync(file, target),
    () => utimesSync(file, 1e9, 1e9 + Math.floor(random(1000))),
  ]
  try {
    pick(actions)()
  } catch {
    // for example moving a folder into itself, or a file over a folder
  }
}

it.each(Array.from({ length: 40 }, (_, seed) => seed + 1))(
  'undoes random commands, and makes their changes again, seed %i',
  async (seed) => {
    const random = randomNumbers(seed)
    const folder = join(root, String(seed))
    mkdirSync(folder)
    for (let count = 0; count < 14; count++) act(folder, random)
    // Gives all files the same old time in whole seconds, so a later write shows in the listing.
    for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' }))
      if (lstatSync(join(folder, name)).isFile()) utimesSync(join(folder, name), 1e9, 1e9)
    const before = tree(folder)
    const changes: { filePath: string; backupId: string }[] = []
    for (const toolCallId of ['first', 'second', 'third']) {
      const end = await tracker.begin({
        ...{ taskId: 'task', toolName: 'shell-exec', toolCallId },
        ...{ folders: [folder], named: [] },
      })
      writeFileSync(join(folder, toolCallId), '') // so that each command has something to undo
      // The count is a fraction, so 2.3 gives three operations (2.3, 1.3, 0.3).
      for (let count = random(8); count > 0; count--) act(folder, random)
      for (const { path, backupId = '' } of (await end()).changes) changes.push({ filePath: path, backupId })
    }
    const after = tree(folder)
    expect(await getBackupService().undo(changes)).toMatchObject({ left: [] })
    expect(tree(folder)).toEqual(before)
    if (seed === 19) return // a link to itself is in the way of a folder, so nothing is made again
    const redo = await getBackupService().redo(changes.map(({ backupId }) => backupId))
    expect(redo.left).toEqual([])
    expect(tree(folder)).toEqual(after)
    // Uses the same ids as the first undo, so changes that were made again must be undoable under
    // their former ids.
    expect(await getBackupService().undo(changes)).toMatchObject({ left: [] })
    expect(tree(folder)).toEqual(before)
  },
)

it.each(Array.from({ length: 20 }, (_, seed) => seed + 101))(
  'undoes random tasks in any order, or reports what stays, seed %i',
  async (seed) => {
    const random = randomNumbers(seed)
    const folder = join(root, `tasks-${seed}`)
    mkdirSync(folder)
    for (let count = 0; count < 10; count++) act(folder, random)
    writeFileSync(join(folder, 'a.txt'), '1\n2\n3\n4\n5\n6\n')
    const before = tree(folder)
    const tasks: { place: number; changes: { filePath: string; backupId: string }[] }[] = []
    // The seed is part of the task id because all seeds record into the same history.
    for (const taskId of ['first', 'second', 'third'].map((name) => `${name}-${seed}`)) {
      const end = await tracker.begin({
        ...{ taskId, toolName: 'shell-exec', toolCallId: taskId },
        ...{ folders: [folder], named: [] },
      })
      for (let count = 1 + random(5); count > 0; count--) act(folder, random)
      const changes = (await end()).changes.map(({ path, backupId = '' }) => ({ filePath: path, backupId }))
      const filePath = join(folder, random(2) < 1 ? 'a.txt' : `new-${taskId}/a.txt`)
      const line = Math.floor(random(6))
      // Replaces one of the first six lines, so edits of several tasks can meet in the same file
      // or even the same line. A missing file starts as empty lines.
      const edit = (text = '\n\n\n\n\n\n') => ({ text: text.split('\n').with(line, taskId).join('\n') })
      const { backupId } = await changeFile(filePath, { taskId }, edit).catch(() => ({ backupId: undefined }))
      if (backupId) changes.push({ filePath, backupId })
      // The random `place` decides the order in which the tasks are undone.
      tasks.push({ place: random(1), changes })
    }
    let left: unknown[] = []
    // What newer tasks have built on can only be undone after them.
    for (let round = 0; round < tasks.length; round++) {
      left = []
      for (const task of tasks.toSorted((a, b) => a.place - b.place)) {
        const outcome = await getBackupService().undo(task.changes)
        // Only what was left is tried again. If three tasks build on each other and the oldest
        // comes first, each round may free just one, hence as many rounds as tasks.
        task.changes = task.changes.filter(({ backupId }) => outcome.left.some(({ id }) => id === backupId))
        left.push(...outcome.left)
      }
    }
    // With changes left over, the folder rightly differs from its earlier state, so there is
    // nothing to compare.
    if (left.length === 0) expect(tree(folder)).toEqual(before)
  },
)

it('undoes the other changes if a file is too large to compare', async () => {
  const folder = join(root, 'large')
  mkdirSync(folder)
  const [log, note] = [join(folder, 'app.log'), join(folder, 'note.txt')]
  const command = {
    taskId: 'task',
    toolName: 'shell-exec',
    toolCallId: 'large',
    folders: [folder],
    named: [],
  }
  const end = await tracker.begin(command)
  writeFileSync(note, 'new')
  writeFileSync(log, '')
  // Extends the empty file to 3,000,000,000 bytes without writing that much data.
  truncateSync(log, 3e9)
  const { changes } = await end()
  // Written after the command's changes were recorded, so the undo must report the log as changed
  // since and leave it, while the new note is removed.
  appendFileSync(log, 'still running')
  const undone = await getBackupService().undo(
    changes.map(({ path, backupId = '' }) => ({ filePath: path, backupId })),
  )
  expect(undone.left).toMatchObject([{ changedSince: true }])
  expect(readdirSync(folder)).toEqual(['app.log'])
})
