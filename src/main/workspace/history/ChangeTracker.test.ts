/*
 * Runs ChangeTracker against real shell commands in a temporary folder and checks that an undo
 * brings the files back. Most tests follow one path: `begin` takes a snapshot, `run` executes a
 * command, the returned function reports the changes, and their backup ids go to the backup
 * service's `undo`. The result is then compared with a listing taken beforehand, or with single
 * files. The tests share a workspace, a snapshot store and a module-wide backup service, which are
 * set up anew before each test. The tracker must have begun before the command runs, or there is
 * no former state to compare with.
 */
import { execFileSync } from 'node:child_process'
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
} from 'node:fs'
import { realpathSync, rmSync, statSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { SnapshotStore } from '../snapshots/SnapshotStore'
import { changeFile } from './changeFile'
import { ChangeTracker, type TrackedChange } from './ChangeTracker'
import { asidePath } from './UndoPlan'
import { getBackupService, initFileBackupService } from './FileBackupService'

let root: string
let workspace: string
let snapshots: SnapshotStore

beforeEach(() => {
  // Reported paths are compared as strings, so the root must not contain a link, as the system's
  // temporary folder may.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'tracker-')))
  workspace = join(root, 'project')
  mkdirSync(workspace)
  // Each file contains its own name, so a file that ends up at the wrong path is noticed by its
  // content.
  for (const name of ['论文.docx', 'data.csv', 'notes.md', 'shared.txt'])
    writeFileSync(join(workspace, name), `${name}\nlast line\n`)
  symlinkSync('notes.md', join(workspace, 'link'))
  // Replaces the service that `getBackupService` returns. It uses the same folder as the snapshot
  // store, because backups refer to copies held there.
  initFileBackupService(join(root, 'data/history'))
  snapshots = new SnapshotStore(join(root, 'data/history'))
})
afterEach(() => {
  snapshots.close()
  rmSync(root, { recursive: true, force: true })
})

const text = (name: string) => readFileSync(join(workspace, name), 'utf8')
/**
 * The task id doubles as the tool call id, so simultaneous calls with different names belong to
 * different tasks.
 */
const call = (taskId: string, named: string[] = []) => ({
  ...{ taskId, toolName: 'shell-exec', toolCallId: taskId, folders: [workspace] },
  named: named.map((name) => join(workspace, name)),
})
/**
 * Each tracker has its own map of running commands. Two commands started with `track` therefore
 * don't see each other as running; tests about shared changes must pass both through one tracker.
 */
const newTracker = () => new ChangeTracker(snapshots, join(root, 'data/running'))
const track = (taskId: string) => newTracker().begin(call(taskId))
/**
 * Needs changes that have a backup id. The ids are passed on unchecked.
 */
const undo = (changes: TrackedChange[]) =>
  getBackupService().undo(changes.map(({ path, backupId }) => ({ filePath: path, backupId: backupId! })))
/** Lists each file and folder with its mode, modification time and content. */
const tree = (folder = workspace): string[] =>
  readdirSync(folder).flatMap((name) => {
    const path = join(folder, name)
    const { mode, mtimeMs } = lstatSync(path)
    // A link is compared by its target alone, without mode or time.
    if (lstatSync(path).isSymbolicLink()) return `${path} to ${readlinkSync(path)}`
    // A folder's modification time is left out: it changes whenever an entry is added or removed,
    // which an undo does too.
    if (lstatSync(path).isDirectory()) return [`${path} ${mode}`, ...tree(path)]
    return `${path} ${mode} ${Math.round(mtimeMs / 1000)} ${readFileSync(path, 'utf8')}`
  })
/**
 * Throws if the shell exits with an error, that is, if the last command of the line fails. Cases
 * where this is expected end in `|| true`.
 */
const run = (command: string) => execFileSync('sh', ['-c', command], { cwd: workspace })

it('records what a command changed, but not what others wrote meanwhile', async () => {
  const end = await track('task')
  run('> 论文.docx; rm data.csv; echo new > new.txt; ln -sf data.csv link; echo appended >> shared.txt')
  // This write is recorded under another task while the command is still tracked, so it must be
  // neither reported below nor reverted by the undo.
  await changeFile(join(workspace, 'notes.md'), { taskId: 'other' }, () => ({ text: 'by a tool\n' }))

  const { changes, problems } = await end()
  expect(problems).toEqual([])
  // The tracker sorts paths by comparing strings, so the Chinese name comes after all names in
  // Latin letters.
  expect(changes.map(({ path, kind }) => `${kind} ${path.slice(workspace.length + 1)}`)).toEqual([
    'deleted data.csv',
    'modified link',
    'added new.txt',
    'modified shared.txt',
    'modified 论文.docx',
  ])
  run('rm -rf .git') // an undo doesn't need the repository
  expect(await undo(changes)).toMatchObject({ left: [] })
  for (const name of ['论文.docx', 'data.csv', 'shared.txt']) expect(text(name)).toBe(`${name}\nlast line\n`)
  expect(existsSync(join(workspace, 'new.txt'))).toBe(false)
  expect(readlinkSync(join(workspace, 'link'))).toBe('notes.md')
  expect(text('notes.md')).toBe('by a tool\n')
})

it('restores permissions, and reports files whose names are no valid text', async () => {
  const end = await track('task')
  // The byte 0xFF never occurs in valid UTF-8, so the last name can't become a string. Of 3
  // changes found, 2 have a usable name, and the difference of 1 appears in the problem message.
  run('chmod 000 notes.md; chmod +x data.csv; printf x > "$(printf \'\\377\')"')
  const { changes, problems } = await end()
  expect(problems).toEqual(['有 1 个文件的名称无法识别，改动不能撤销'])
  expect(changes.map(({ path }) => path)).toEqual(
    ['data.csv', 'notes.md'].map((name) => join(workspace, name)),
  )
  await undo(changes)
  // 0o644 is what remains of the default 0o666 of `writeFileSync` under the usual umask of 022.
  for (const { path } of changes) expect(statSync(path).mode & 0o777).toBe(0o644)
  expect(text('notes.md')).toBe('notes.md\nlast line\n')
})

it('tells the changes of two simultaneous commands apart', async () => {
  const endFirst = await track('first')
  run('echo 1 > one.txt')
  const endSecond = await track('second')
  // Touches one.txt again, so that the first command's snapshot lacks the file while the second's
  // has it with one line.
  run('echo 2 > two.txt; echo 1 >> one.txt')
  const second = await endSecond()
  const first = await endFirst()
  const names = ({ changes }: typeof first) => changes.map(({ path }) => path.slice(workspace.length + 1))
  expect(names(second)).toEqual(['one.txt', 'two.txt'])
  // Both commands changed one.txt. Its last state belongs to the second, so no change is left for the first.
  expect(names(first)).toEqual([])
})

it.each([
  'mkdir 2024 && mv notes.md data.csv 2024/',
  'mv notes.md t; mv data.csv notes.md; mv shared.txt data.csv; mv t shared.txt',
  'mv 论文.docx 1; mv 1 论文2.docx; echo new > 论文.docx',
  'mv notes.md data.csv',
  'rm -r sub empty; echo file > sub',
  'chmod 700 sub sub/run.sh; chmod 500 empty',
  'mv sub old; mkdir -p sub/sub; mv old/run.sh sub/sub/; mv sub/sub/run.sh sub/sub/Run.sh',
  'mkdir -p a/b/c; cp -r sub a/b; touch shared.txt; rm -f *.*',
  'chmod 600 data.csv; echo more >> data.csv; mv notes.md sub; chmod 500 sub',
  'mv notes.md t; mkdir notes.md; mv t notes.md/; rm data.csv; mkdir data.csv',
  'touch -d 2001-01-01 *.md',
  'mkdir -p new/folder',
  'chmod -R 000 sub empty || true',
  'find sub -depth -exec chmod 000 {} +; chmod 500 .',
])('undoes a whole command, with modification times, permissions and folders: %s', async (command) => {
  // Unusual modes make a file or folder that was recreated with default permissions stand out.
  run(
    'mkdir sub empty; echo "echo" > sub/run.sh; chmod 755 sub/run.sh; chmod 750 sub; chmod 711 empty; chmod 444 data.csv',
  )
  // A date far in the past differs from the time that a rewritten file would get.
  for (const name of ['论文.docx', 'data.csv', 'notes.md', 'shared.txt', 'sub/run.sh'])
    utimesSync(join(workspace, name), new Date(2020, 1), new Date(2020, 1))
  const before = tree()
  const end = await track('task')
  run(command)
  const { changes, problems } = await end()
  expect(problems).toEqual([])
  expect(await undo(changes)).toMatchObject({ left: [] })
  expect(tree()).toEqual(before)
})

const otherDisk = '/dev/shm'
it.each([
  ...['rm -rf .git notes.md', 'mv .git moved', 'rm -rf .git/objects', 'git stash pop -q'],
  ...[
    'git branch -qD side; git tag -d v1; rm notes.md',
    'git pack-refs --all; git branch -qD side; rm notes.md',
  ],
])('restores commits and stashed changes after %s', async (command) => {
  run('git init -q -b main; git config user.name Li; git config user.email li@example.com')
  // The commit on `side` is never merged, so once that branch is deleted, no other branch or tag
  // leads to it.
  run('git add .; git commit -qm zero; git checkout -qb side; echo 1 > b; git add b; git commit -qm side')
  run(
    'git checkout -q main; git add .; git commit --allow-empty -qm first; git tag v1; echo stashed >> data.csv; git stash -q; echo x >> notes.md',
  )
  // Lists all commits, stashes, tags and branches. A deleted branch or a lost stash thus shows up
  // as missing lines.
  const held = () =>
    run('git fsck --no-dangling; git log --all --format=%H; git stash list; git tag; git branch').toString()
  const before = held()
  const end = await track('task')
  run(command)
  const { changes } = await end()
  expect(await undo(changes)).toMatchObject({ left: [] })
  // Additional output before or after is accepted, but the former output must appear in one piece.
  expect(held()).toContain(before)
})

/**
 * A move between different devices can't be a rename: `mv` copies the file and deletes the
 * original. `existsSync` comes first because `statSync` throws if the path doesn't exist.
 */
const hasOtherDisk = existsSync(otherDisk) && statSync(otherDisk).dev !== statSync(tmpdir()).dev

it.skipIf(!hasOtherDisk)('undoes a move to another disk without a copy', async () => {
  // Lies outside `root`, so `afterEach` doesn't remove it; the `finally` block does.
  const card = mkdtempSync(join(otherDisk, 'card-'))
  try {
    // `truncate` makes files of 60 MiB that take up hardly any space.
    run(
      'mkdir 2023 2024; for year in 2023 2024; do truncate -s 60M $year/film.mp4; touch -d 2020-01-01 $year/*; done',
    )
    // Both films get the same name, date and size, 62,914,560 + 5 bytes, and differ only in their
    // last bytes. The date is set again because appending changed it.
    run('echo 2023 >> 2023/film.mp4; echo 2024 >> 2024/film.mp4; touch -d 2020-01-01 20*/*; chmod 600 20*/*')
    const before = tree()
    const tracker = newTracker()
    // Both folders are tracked. With the workspace alone, the files would just seem to be gone.
    const end = await tracker.begin({ ...call('task'), folders: [workspace, card] })
    run(`mv 2023 2024 notes.md "${card}"; chmod 644 "${card}"/*/*`)
    const { changes } = await end()
    expect(
      changes.map(({ kind, path, movedFrom = '' }) => [
        kind,
        relative(card, path),
        relative(workspace, movedFrom),
      ]),
    ).toEqual(['2023/film.mp4', '2024/film.mp4', 'notes.md'].map((name) => ['moved', name, name]))
    // Small copies are fine, but none may be as large as a film: the moved file itself is what the
    // undo brings back.
    expect(
      readdirSync(join(root, 'data/history/copies'))
        .map((name) => statSync(join(root, 'data/history/copies', name)).size)
        .filter((size) => size > 1000),
    ).toEqual([])
    expect(await undo(changes)).toMatchObject({ left: [] })
    expect(tree()).toEqual(before)
    expect(readdirSync(card)).toEqual([])
  } finally {
    rmSync(card, { recursive: true })
  }
})

it('keeps files that an undo replaces or removes, also if others have changed them', async () => {
  const end = await track('task')
  run('echo a > made.txt; echo by hand >> notes.md')
  const { changes } = await end()
  run('echo more >> made.txt')
  const wanted = changes.map(({ path, backupId }) => ({ filePath: path, backupId: backupId! }))
  // Exactly one change is left, made.txt, which was edited after the command. The change to
  // notes.md is undone already here.
  expect(await getBackupService().undo(wanted)).toMatchObject({ left: [{ changedSince: true }] })
  // With permission to replace, the undo removes made.txt but first puts its latest content,
  // including the later line, into the file at `kept`.
  const { kept } = await getBackupService().undo(wanted, true)
  expect(readFileSync(kept!, 'utf8')).toBe('a\nmore\n')
  expect(existsSync(join(workspace, 'made.txt'))).toBe(false)
})

it.each(['mv notes.md "$aside"', 'mv notes.md "$aside"; mv data.csv notes.md'])(
  'completes an undo that was killed while two files changed places: %s',
  async (steps) => {
    const before = tree()
    const end = await track('task')
    run('mv notes.md t; mv data.csv notes.md; mv t data.csv')
    const { changes } = await end()
    // Recreates the state after one or two of the three renames that swap the files back. The
    // temporary name is derived from the path alone, so a later undo can find the file that was
    // put aside.
    run(`aside='${asidePath(join(workspace, 'notes.md'))}'; ${steps}`)
    expect(await undo(changes)).toMatchObject({ left: [] })
    expect(tree()).toEqual(before)
  },
)

it('does not lose a moved file that cannot be moved back', async () => {
  run('mkdir sub; echo moved > sub/a.txt')
  const end = await track('task')
  run('mv sub/a.txt notes.md; rmdir sub')
  const { changes } = await end()
  run('echo "in the way" > sub')
  // Permission to replace files doesn't help here: `sub` would have to be a folder again, and the
  // file in its place must survive.
  for (const mayReplace of [false, true]) {
    const wanted = changes.map(({ path, backupId }) => ({ filePath: path, backupId: backupId! }))
    expect(await getBackupService().undo(wanted, mayReplace)).toMatchObject({ undone: [], left: [{}] })
    expect([text('notes.md'), text('sub')]).toEqual(['moved\n', 'in the way\n'])
  }
  run('rm sub')
  // The failed attempts must not have used up the backups, as the same changes are undone once the
  // path is free.
  expect(await undo(changes)).toMatchObject({ left: [] })
  expect([text('sub/a.txt'), text('notes.md')]).toEqual(['moved\n', 'notes.md\nlast line\n'])
})

it('does not lose a moved and edited file if a folder is at its former path', async () => {
  const changes: TrackedChange[] = []
  for (const command of ['mv notes.md moved.md', 'echo edited >> moved.md']) {
    const end = await track('task')
    run(command)
    changes.push(...(await end()).changes)
  }
  run('mkdir notes.md; echo other > notes.md/other')
  // The edit can be undone where the file is now, but the move can't, because a folder occupies
  // the old path.
  expect(await undo(changes)).toMatchObject({ undone: [{}], left: [{}] })
  expect(text('moved.md')).toBe('notes.md\nlast line\n')
  run('rm -r notes.md')
  expect(await undo(changes.slice(0, 1))).toMatchObject({ left: [] })
  expect(text('notes.md')).toBe('notes.md\nlast line\n')
})

it('keeps a text that is saved during an undo', async () => {
  // 200 files make the undo take long enough for a write in the middle of it.
  run('for i in $(seq 100 299); do echo old > $i; done')
  const end = await track('task')
  run('for i in $(seq 100 299); do echo new > $i; done')
  const { changes } = await end()
  const undone = undo(changes)
  // Waits until the first file is restored. Each `setImmediate` returns to the event loop, without
  // which the undo couldn't proceed.
  while (text('100') === 'new\n') await setImmediate()
  writeFileSync(join(workspace, '299'), 'by hand')
  await undone
  expect([text('298'), text('299')]).toEqual(['old\n', 'by hand'])
})

it('assigns a change to the command that names the file, and marks changes that either may have made', async () => {
  // Both commands need the same tracker, or neither would know that the other is running.
  const tracker = newTracker()
  const endFirst = await tracker.begin(call('first', ['one.txt', 'both.txt']))
  const endSecond = await tracker.begin(call('second', ['two.txt', 'both.txt']))
  run('echo 1 > one.txt; echo 2 > two.txt; echo 3 > three.txt; echo 12 > both.txt')
  const reported = async (end: typeof endFirst) =>
    (await end()).changes.map(({ path, isShared = false }) => [path.slice(workspace.length + 1), isShared])
  // Of the four files, two.txt is dropped because only the other command names it. both.txt is
  // named by both and three.txt by neither, so either command may have made them. Only one.txt
  // clearly belongs to the first.
  expect(await reported(endFirst)).toEqual([
    ['both.txt', true],
    ['one.txt', false],
    ['three.txt', true],
  ])
  // The first command is no longer running, so nothing counts as shared, and the files recorded
  // for it aren't reported again.
  expect(await reported(endSecond)).toEqual([['two.txt', false]])
})

it('recovers the changes of a command after the program was killed, and marks later changes', async () => {
  const before = tree()
  const end = await track('killed')
  run('echo cut > notes.md; rm data.csv')
  await end() // recorded, but not reported to the page
  const [note] = readdirSync(join(root, 'data/running'))
  const minuteAgo = new Date(Date.now() - 60_000)
  // The note's modification time is the last sign of life. Recovery adds 5 seconds of grace, so
  // changes from about 55 seconds ago onwards count as later.
  utimesSync(join(root, 'data/running', note!), minuteAgo, minuteAgo)
  // This puts the modification time before that limit, yet the change must still be marked as
  // later. The mark can't depend on a time that programs can set at will.
  utimesSync(join(workspace, 'notes.md'), minuteAgo, minuteAgo)
  // The recovering tracker uses this same store, and `afterEach` closes it once more, so closing
  // must not rule out either.
  snapshots.close()
  const reported: [string, TrackedChange[]][] = []
  await newTracker().recover(async ({ toolCallId }, { changes }) => void reported.push([toolCallId, changes]))
  const [[toolCallId, changes] = ['', []]] = reported
  expect(toolCallId).toBe('killed')
  // A deleted file has no later state whose time could be compared, so it is never marked.
  expect(changes.map(({ kind, isLater }) => [kind, isLater])).toEqual([
    ['deleted', undefined],
    ['modified', true],
  ])
  await undo(changes)
  expect(tree()).toEqual(before)
  expect(readdirSync(join(root, 'data/running'))).toEqual([])
})

// Each case gives the command, the kind of change expected for dist as a whole, and the files that
// the undo brings back. If all files exist again afterwards, even empty, nothing is reported.
it.each([
  ['rm -rf dist', 'deleted', ['app.js', 'own.html']],
  ['rm -rf dist; mkdir dist; echo new > dist/app.js', 'modified', ['own.html']],
  ['rm -rf dist; mkdir dist; touch dist/app.js dist/own.html', undefined, []],
])('restores the user’s own files among build results after %s', async (command, kind, restored) => {
  run(
    'echo dist > .gitignore; mkdir -p dist node_modules/a; echo old > dist/app.js; echo old > dist/own.html',
  )
  const deleted = ['dist', 'node_modules'].map((name) => join(workspace, name))
  const end = await newTracker().begin({ ...call('task'), deleted })
  run(command)
  const { changes } = await end()
  expect(changes).toMatchObject(kind ? [{ path: join(workspace, 'dist'), kind, isFolder: true }] : [])
  expect(await undo(changes)).toMatchObject({ left: [] })
  for (const name of restored) expect(text(`dist/${name}`)).toBe('old\n')
  // Only the second case restores a single file. There the command has rebuilt app.js, and the
  // undo must leave the new build result alone.
  if (restored.length === 1) expect(text('dist/app.js')).toBe('new\n')
})

it('restores only what find deletes among build results of the whole folder', async () => {
  run('echo dist > .gitignore; mkdir -p dist/a web/dist; echo 1 > dist/a/own.log; echo 2 > web/dist/b.log')
  run('echo 3 > dist/app.js')
  // The pattern covers log files at any depth, but not app.js, which therefore stays deleted after
  // the undo.
  const end = await newTracker().begin({ ...call('task'), deleted: [join(workspace, '**/*.log')] })
  run('find . -name "*.log" -delete; rm dist/app.js')
  const { changes } = await end()
  expect(changes.map(({ path }) => path).toSorted()).toEqual(
    ['dist', 'web/dist'].map((name) => join(workspace, name)),
  )
  expect(await undo(changes)).toMatchObject({ left: [] })
  expect([text('dist/a/own.log'), text('web/dist/b.log')]).toEqual(['1\n', '2\n'])
  expect(existsSync(join(workspace, 'dist/app.js'))).toBe(false)
})

it('restores a modification time that commands of their own have changed, once the whole task is undone', async () => {
  run('touch -d 2001-01-01 notes.md')
  const before = tree()
  for (let times = 0; times < 2; times++) {
    const touched = await track('task')
    run('touch notes.md')
    // A new modification time alone isn't reported, although it must be remembered for the
    // comparison at the end.
    expect((await touched()).changes).toEqual([])
  }
  const end = await track('task')
  run('rm notes.md; echo 1 > new.txt')
  const { changes } = await end()
  // The changes are undone in two calls, so the task is wholly undone only after the second.
  await undo(changes.filter(({ path }) => path.endsWith('notes.md')))
  await undo(changes.filter(({ path }) => path.endsWith('new.txt')))
  expect(tree()).toEqual(before)
})

it('frees the space of deleted files on request', async () => {
  const tracker = newTracker()
  const end = await tracker.begin(call('task'))
  run('rm data.csv')
  const [change] = (await end()).changes
  expect(change).toMatchObject({ kind: 'deleted', heldBytes: 'data.csv\nlast line\n'.length })
  // Counts the stored files with a line that is exactly the first line of data.csv. As `wc` ends
  // the pipeline, the error status of a `grep` without matches doesn't make this throw.
  const holds = () =>
    execFileSync('sh', ['-c', `grep -rl '^data.csv$' "${root}/data" | wc -l`], { encoding: 'utf8' })
  expect(Number(holds())).toBeGreaterThan(0)
  await tracker.release([change!.backupId!])
  expect(Number(holds())).toBe(0)
  expect(await undo([change!])).toMatchObject({ undone: [], left: [{ id: change!.backupId }] })
})

it('marks what another program saves while a command runs that names its files', async () => {
  const changed = async (changesOnlyNamed: boolean) => {
    const end = await newTracker().begin({ ...call('task', ['notes.md']), changesOnlyNamed })
    run('echo 1 >> notes.md; echo 2 >> shared.txt; cp notes.md notes.md.bak')
    const { changes } = await end()
    return changes.flatMap(({ path, isForeign }) => (isForeign ? path.slice(workspace.length + 1) : []))
  }
  // notes.md is named, and the new notes.md.bak is exempt because it was added. This run must come
  // first: it leaves the copy behind, which a second run would modify instead of add.
  expect(await changed(true)).toEqual(['shared.txt'])
  expect(await changed(false)).toEqual([])
})

it('leaves only a link as it is that was changed since', async () => {
  run('mkdir v1 v2')
  const end = await track('task')
  run('ln -s v1 current; echo new > notes.md')
  const { changes } = await end()
  // With `-n`, the link itself is replaced. Otherwise the new link would be created inside v1, the
  // folder it points to.
  run('ln -sfn v2 current')
  expect((await undo(changes)).left).toMatchObject([{ changedSince: true }])
  expect([text('notes.md'), readlinkSync(join(workspace, 'current'))]).toEqual([
    'notes.md\nlast line\n',
    'v2',
  ])
})
