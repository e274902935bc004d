/*
 * Runs `SnapshotFolders` against real files in a fresh temporary folder for each test. A typical
 * test takes a snapshot, changes the project through the shell or `write`, and compares what
 * `changesSince` reports with the expected changes. Many then pass those changes to `undo`, which
 * rebuilds the old state from the stored copies, and compare `tree` listings. The tests share
 * `snapshots`, which they replace to set other limits or to imitate a restart on the same store,
 * so the order of steps within a test matters.
 */
import { spawn, spawnSync } from 'node:child_process'
import {
  chmodSync,
  cpSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { bytesOf, pathOf } from './bytePaths'
import { type Limits, usualLimits } from './limits'
import type { Change } from './snapshot'
import { SnapshotFolders } from './SnapshotFolders'

const hour = 3_600_000

let top: string
let project: string
let store: string
let snapshots: SnapshotFolders

beforeEach(() => {
  // The temporary folder can itself be reached through a link. Tests compare reported folders and
  // paths with these as text, so the real path is needed.
  top = realpathSync(mkdtempSync(join(tmpdir(), 'snapshots-')))
  project = join(top, 'project')
  // The store is one level below `data`, because its parent counts as the program's own data and
  // is left out even if a snapshot covers all of `top`.
  store = join(top, 'data/history')
  snapshots = new SnapshotFolders(store)
  // Five regular files are inside the project, 25 bytes together; later tests rely on these
  // numbers. The secret is beside the project and only reachable through `out-link`.
  write({
    'notes.md': 'my notes\n',
    'src/a.js': 'a\n',
    'src/deep/b.js': 'b\n',
    '合同/甲方 "最终".txt': '甲方\n',
    'run.sh': 'true\n',
    '../outside/secret.txt': 'secret\n',
  })
  chmodSync(join(project, 'run.sh'), 0o755)
  symlinkSync('notes.md', join(project, 'link'))
  symlinkSync('../outside', join(project, 'out-link'))
})
afterEach(() => rmSync(top, { recursive: true, force: true }))

function write(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    // The trailing `..` gives the parent folder, also for names that start with `../` and so lead
    // out of the project.
    mkdirSync(join(project, name, '..'), { recursive: true })
    writeFileSync(join(project, name), text)
  }
}

const copyOf = (name: string) => readFileSync(join(store, 'copies', name), 'utf8')
/**
 * The contents come in directory order of the copies, so callers sort them or only check what is
 * included.
 */
const copies = () => readdirSync(join(store, 'copies')).map(copyOf)
/**
 * The exit status isn't checked. A command that fails shows only in later expectations.
 */
const shell = (command: string) => spawnSync('sh', ['-c', command], { cwd: project })
const take = (...named: string[]) =>
  snapshots.take(
    [project],
    named.map((name) => join(project, name)),
  )
/**
 * Sorts by the whole text, so the kind comes first: all `added` lines are before `deleted` and
 * `modified` ones.
 */
const brief = (changes: Change[]) =>
  changes
    .filter(({ isSide }) => !isSide)
    .map(({ kind, path }) => `${kind} ${relative(project, String(path))}`)
    .toSorted()

/** Lists each file and link below the project, with its content and mode. */
function tree(folder = bytesOf(project)): string[] {
  // Latin-1 maps each byte to one character, so names that aren't valid UTF-8 survive the round
  // trip. Decoding them as UTF-8 would merge different bytes into the same replacement character.
  return readdirSync(pathOf(folder), 'latin1').flatMap((name) => {
    const path = pathOf(`${folder}/${name}`)
    const stats = lstatSync(path)
    // Folders add no line of their own, so an empty folder or a changed folder mode makes no
    // difference between two trees.
    if (stats.isDirectory()) return tree(`${folder}/${name}`)
    const content = stats.isFile() ? readFileSync(path, 'latin1') : `to ${readlinkSync(path)}`
    return `${folder}/${name} ${stats.mode.toString(8)} ${content}`
  })
}

/** Removes new entries first, since they may be in the place of a former folder. */
function undo(all: Change[]): void {
  // Side changes are neither moved nor restored here, but new folders among them are still removed
  // below.
  const changes = all.filter(({ isSide }) => !isSide)
  // The index in `changes` gives each moved file its own parking place in `top`, outside of the
  // project.
  const moved = changes.flatMap(({ path, from }, at) =>
    from ? [{ path, from: from.path, aside: join(top, `${at}`) }] : [],
  )
  // All moved files are parked before any is put back. With swapped names, a direct rename would
  // overwrite the other file, and a file moved into a new folder would be deleted with that
  // folder.
  for (const { path, aside } of moved) renameSync(path, aside)
  const isNewFolder = ({ kind, after }: Change) => kind === 'added' && after && 'isFolder' in after
  // `force` is needed because a new folder inside another one is already gone with its parent.
  for (const { path } of all.filter(isNewFolder)) rmSync(path, { recursive: true, force: true })
  // Modified entries are removed, too, not overwritten: if `notes.md` is now a link to `run.sh`,
  // writing to it would change `run.sh`.
  for (const { path, kind } of changes)
    if (kind === 'added' || kind === 'modified') rmSync(path, { force: true })
  const putBack = (path: Change['path']) => {
    rmSync(path, { recursive: true, force: true }) // a folder that is empty now
    // Cuts off the last part of the path in its byte form, so odd names stay intact, and recreates
    // parents such as `src/deep` that were deleted.
    mkdirSync(pathOf(bytesOf(path).replace(/\/[^/]*$/, '')), { recursive: true })
  }
  for (const { from, aside } of moved) {
    putBack(from)
    renameSync(aside, from)
  }
  for (const { path, before } of changes) {
    // Added and moved entries have no earlier state to write. Former folders need no step of their
    // own, since `putBack` creates them for the files inside.
    if (!before || 'isFolder' in before) continue
    putBack(path)
    if ('link' in before) symlinkSync(before.link, path)
    else {
      // Works only for changes with a copy. Tests in which copies are missing must filter such
      // changes out first.
      writeFileSync(path, readFileSync(join(store, 'copies', before.copy!)))
      // The mode given to a new file depends on the umask, so the recorded one is set explicitly.
      chmodSync(path, before.mode)
    }
  }
}

// Each command starts from a fresh project. They replace files by links or folders and the
// reverse, swap names, and use names with line breaks and invalid bytes. In the `touch -r` case
// the new text has 9 bytes like the old one, so the size reveals nothing.
it.each([
  'echo x > notes.md',
  'rm -rf src *.md',
  'rm -rf -- ./* ./.[!.]*',
  'mv src lib; mv notes.md lib/a.js',
  'chmod 600 run.sh',
  'cp notes.md link2; rm link; mv link2 link',
  'rm notes.md; ln -s run.sh notes.md',
  'rm -r src; echo file > src',
  'rm notes.md; mkdir notes.md; echo x > notes.md/x',
  'rm -r src; ln -s ../outside src',
  'ln -sfn src out-link',
  'rm -r 合同; mkdir 合同; echo 乙 > 合同/乙方.txt',
  `printf 'other!!!\\n' > notes.md; touch -r run.sh notes.md`,
  `n="$(printf 'odd\\nname \\377')"; mv notes.md "$n"; echo "$n" > run.sh`,
  'mv src/a.js src/tmp; mv src/deep/b.js src/a.js; mv src/tmp src/deep/b.js',
])('can undo everything that this changes: %s', (command) => {
  // A file whose name has a line break and a byte that is invalid in UTF-8 is present in each
  // case.
  shell(`printf 1 > "$(printf 'old\\nname \\376')"`)
  const before = tree()
  const snapshot = take()
  expect(snapshot.problems).toEqual([])
  shell(command)
  // Guards against a command that did nothing, which would let the rest pass without testing
  // anything.
  expect(tree()).not.toEqual(before)
  const changes = snapshots.changesSince(snapshot)
  undo(changes)
  expect(tree()).toEqual(before)
  // Restored files can have new inodes and times, and still must not count as changed.
  expect(brief(snapshots.changesSince(snapshot))).toEqual([])
})

it('recognizes moved files without a copy, also if files have swapped names', () => {
  // With no bytes allowed for the folder nothing is copied, so moves must be recognized without
  // stored contents.
  snapshots = new SnapshotFolders(store, { ...usualLimits, folderBytes: 0 })
  write({ '1.jpg': 'one', '2.jpg': 'two', '3.jpg': 'three' })
  const before = tree()
  const snapshot = take()
  expect(snapshot.isWhole).toBe(false)
  // Shifts three pictures by one name each, and swaps `run.sh` and `notes.md` by way of `t`.
  shell(
    'mkdir 2024; mv 3.jpg 2024/; mv 2.jpg 3.jpg; mv 1.jpg 2.jpg; mv run.sh t; mv notes.md run.sh; mv t notes.md',
  )
  // `cp -p` keeps the modification time, so `copy.jpg` looks like `2.jpg`. It must still be
  // reported as added, since `1.jpg` can only have moved to one place.
  shell('cp -p 2.jpg copy.jpg; rm src/a.js')
  const changes = snapshots.changesSince(snapshot)
  // A move gives the new path and then the old one: `moved 2.jpg 1.jpg` means that `1.jpg` is now
  // `2.jpg`. For other kinds the empty array vanishes in `flat`.
  const names = changes.map(({ kind, path, from }) =>
    [kind, ...[path, from?.path ?? []].flat().map((each) => relative(project, String(each)))].join(' '),
  )
  expect(names.toSorted()).toEqual([
    'added 2024',
    'added copy.jpg',
    'deleted src/a.js',
    'moved 2.jpg 1.jpg',
    'moved 2024/3.jpg 3.jpg',
    'moved 3.jpg 2.jpg',
    'moved notes.md run.sh',
    'moved run.sh notes.md',
  ])
  expect(changes.filter(({ before }) => before)).toMatchObject([{ kind: 'deleted' }])
  // The deleted file has no copy to restore, so it is left out here and in the expected tree.
  undo(changes.filter(({ kind }) => kind !== 'deleted'))
  expect(tree()).toEqual(before.filter((line) => !line.includes('src/a.js')))
  expect(readdirSync(join(store, 'copies'))).toEqual([])
})

it('detects a change right after a snapshot, even if size and modification time stay the same', () => {
  const file = join(project, 'notes.md')
  const time = new Date(2020, 1)
  // Adding 10 keeps the number at two digits, from 10 to 39, so each text has 9 bytes. From the
  // second round on, the time is also the same as in the snapshot.
  for (let round = 0; round < 30; round++) {
    const snapshot = take()
    writeFileSync(file, `my n${round + 10}es\n`)
    utimesSync(file, time, time)
    expect(brief(snapshots.changesSince(snapshot))).toEqual(['modified notes.md'])
  }
})

it('ignores files that were only touched or rewritten', () => {
  const snapshot = take()
  // Covers a new time with the old content, then a new inode with the old content. `git init`
  // comes last, so the other steps also run where git isn't installed.
  shell('touch run.sh; cp notes.md x; mv x notes.md; git init -q . 2>/dev/null')
  expect(brief(snapshots.changesSince(snapshot))).toEqual([])
})

it('reports the output folder, which the program creates, only with its files', () => {
  const snapshot = take()
  shell('mkdir .quorvel-output 新文件夹')
  expect(brief(snapshots.changesSince(snapshot))).toEqual(['added 新文件夹'])
})

it('leaves out packages, caches and ignored build results, but no files that only the user has', () => {
  // `/dist` applies only at the top, so `api/dist` stays included, and `!web/build` brings that
  // folder back. `.env` and `data/` are ignored by git but still recorded, because they aren't
  // build results that can be made again.
  write({
    '.gitignore': '/dist\n[Bb]in/\n.env\ndata/\n*.log\nbuild\n!web/build\n',
    'node_modules/x/index.js': '1',
    'python/pyvenv.cfg': '1',
    'python/lib/x.py': '1',
    'rust/target/CACHEDIR.TAG': '1',
    'dist/a.js': '1',
    'bin/a.dll': '1',
    'api/build/a.js': '1',
    '.env': 'KEY=1',
    'data/orders.csv': '1',
    'api/dist/a.js': '1',
    'web/build/a.js': '1',
    'out/a.js': '1',
    'vendor/a.php': '1',
  })
  const snapshot = take()
  // Deletes the left-out files as well, which must then be missing from the report. `.gitignore`
  // also goes, so its rules no longer exist at the time of the comparison.
  shell("find . -type f ! -name 'notes.md' -delete")
  expect(brief(snapshots.changesSince(snapshot))).toEqual(
    [
      ...['.env', '.gitignore', 'api/dist/a.js', 'data/orders.csv', 'out/a.js', 'run.sh', 'src/a.js'],
      ...['src/deep/b.js', 'vendor/a.php', 'web/build/a.js', '合同/甲方 "最终".txt'],
    ].map((name) => `deleted ${name}`),
  )
})

it('reports no folder as new or deleted only because the ignore rules have changed', () => {
  write({ '.gitignore': 'dist\n', 'dist/a.js': '1', 'build/b.js': '1' })
  const snapshot = take()
  // The new rules reveal `dist` and hide `build`. Comparing plain lists would report `dist/a.js`
  // as added and `build/b.js` as deleted.
  write({ '.gitignore': 'build\n' })
  expect(brief(snapshots.changesSince(snapshot))).toEqual(['modified .gitignore'])
})

it('never follows a link out of the folder, and makes copies readable only for their owner', () => {
  take()
  // The secret is missing although `out-link` leads to it, and the link to `notes.md` adds no
  // second copy.
  expect(copies().toSorted()).toEqual(['a\n', 'b\n', 'my notes\n', 'true\n', '甲方\n'])
  expect(lstatSync(store).mode & 0o077).toBe(0)
})

it('reports a change of a large file without a copy', () => {
  // `notes.md` has 9 bytes and is over the limit of 5, while `src/a.js` has 2 and gets a copy.
  snapshots = new SnapshotFolders(store, { ...usualLimits, fileBytes: 5 })
  const snapshot = take()
  write({ 'notes.md': 'other notes\n', 'src/a.js': 'x\n' })
  const [notes, code] = snapshots.changesSince(snapshot).toSorted((a, b) => (a.path < b.path ? -1 : 1))
  expect(notes).toMatchObject({ kind: 'modified', before: { size: 9 } })
  expect(notes!.before).not.toHaveProperty('copy')
  expect(code).toMatchObject({ kind: 'modified', before: { mode: 0o644 } })
})

it('reports to each of several tasks what has changed since its own snapshot', () => {
  const first = take()
  write({ 'src/a.js': '1' })
  const second = take()
  write({ 'notes.md': '2', 'src/a.js': '2' })
  expect(brief(snapshots.changesSince(second))).toEqual(['modified notes.md', 'modified src/a.js'])
  // Back to the content of the first snapshot, so only `src/a.js` differs from it, although both
  // files changed in between.
  write({ 'notes.md': 'my notes\n' })
  const changes = snapshots.changesSince(first)
  expect(brief(changes)).toEqual(['modified src/a.js'])
  undo(changes)
  expect(readFileSync(join(project, 'src/a.js'), 'utf8')).toBe('a\n')
})

it('covers nested folders once, and leaves out the program data', () => {
  const snapshot = snapshots.take([join(project, 'src'), top, project], [])
  // `src` and `project` are inside `top`, so only `top` remains.
  expect(snapshot.folders.map(({ folder }) => folder)).toEqual([top])
  write({ '../data/settings.json': '{}', '../outside/secret.txt': 'x' })
  expect(brief(snapshots.changesSince(snapshot))).toEqual(['modified ../outside/secret.txt'])
})

it('continues after a restart, and copies nothing twice', () => {
  // The round trip through JSON shows that a snapshot is plain data that can be stored and used by
  // a later process.
  const snapshot = JSON.parse(JSON.stringify(take()))
  write({ 'notes.md': 'x' })
  const count = copies().length
  snapshots = new SnapshotFolders(store)
  expect(brief(snapshots.changesSince(snapshot))).toEqual(['modified notes.md'])
  take()
  // Only the new text `x` needs a copy; the unchanged files are known from the log.
  expect(copies()).toHaveLength(count + 1)
})

it('stays usable if a kill truncates its log anywhere', () => {
  const before = tree()
  const snapshot = take()
  const log = join(store, 'folders', readdirSync(join(store, 'folders'))[0]!)
  // The length of the log after the first snapshot. A log cut no shorter than this must still be
  // able to restore that snapshot.
  const whole = lstatSync(log).size
  write({ 'notes.md': 'x' })
  snapshots.changesSince(snapshot)
  take()
  const saved = join(top, 'saved')
  // Each round starts from this full store, since the snapshots taken in a round change it.
  cpSync(join(top, 'data'), saved, { recursive: true })
  for (let size = lstatSync(log).size; size >= 0; size -= 37) {
    rmSync(join(top, 'data'), { recursive: true })
    cpSync(saved, join(top, 'data'), { recursive: true })
    truncateSync(log, size)
    snapshots = new SnapshotFolders(store)
    if (size >= whole) {
      undo(snapshots.changesSince(snapshot))
      expect(tree()).toEqual(before)
    }
    // Even if the log has lost the first snapshot, a new one must record enough to bring back
    // `src`.
    const next = take()
    rmSync(join(project, 'src'), { recursive: true })
    undo(snapshots.changesSince(next))
    expect(readFileSync(join(project, 'src/deep/b.js'), 'utf8')).toBe('b\n')
    // The undo above may have restored `notes.md`, so the next round needs the change again.
    write({ 'notes.md': 'x' })
  }
})

it('marks the copy of a file that is being written to, and copies it again later', async () => {
  const file = join(project, 'busy.log')
  // 25 million bytes, so that copying takes long enough for the writer to add lines meanwhile.
  writeFileSync(file, 'line\n'.repeat(5_000_000))
  const writer = spawn('sh', ['-c', 'while :; do echo line >> busy.log; done'], { cwd: project })
  try {
    const problems = ['有 1 个文件正在被写入，撤销后可能不完整']
    // Whether a write falls into the copying is a matter of timing, so snapshots are repeated
    // until one does.
    await vi.waitFor(() => expect(take().problems).toEqual(problems), 20_000)
  } finally {
    writer.kill('SIGKILL')
    // Waits for the end of the process, so that the text read next is final.
    await new Promise((ended) => writer.once('exit', ended))
  }
  const text = readFileSync(file, 'utf8')
  const snapshot = take()
  expect(snapshot.problems).toEqual([])
  rmSync(file)
  const [change] = snapshots.changesSince(snapshot)
  // The content may be the same as at the last uncertain copy, but the new snapshot must not keep
  // that mark.
  expect(change!.before).toMatchObject({ isUncertain: undefined })
  undo([change!])
  expect(readFileSync(file, 'utf8')).toBe(text)
})

it('reports a full disk, and makes the missing copies once there is space', () => {
  // No disk has infinite spare space, so none of the five files gets a copy. Links don't count, as
  // they need none.
  snapshots = new SnapshotFolders(store, { ...usualLimits, spareBytes: Infinity })
  const snapshot = take()
  expect(snapshot.problems).toEqual(['磁盘空间不足，有 5 个文件无法撤销'])
  rmSync(join(project, 'notes.md'))
  expect(snapshots.changesSince(snapshot)).toEqual([
    expect.objectContaining({
      kind: 'deleted',
      before: expect.not.objectContaining({ copy: expect.anything() }),
    }),
  ])
  snapshots = new SnapshotFolders(store)
  // The remaining files are unchanged, but the earlier log entries without copies must not keep
  // them from being copied now.
  expect(take().problems).toEqual([])
})

it('copies the smallest files of a folder that is too large to copy whole, and the named ones', () => {
  snapshots = new SnapshotFolders(store, { ...usualLimits, folderBytes: 100 })
  // The 25 bytes of the project and the 30 of `thesis.docx` make 55, and `film.mp4` would bring
  // that to 105, over the limit of 100. `song.mp3` is the largest and gets a copy only because it
  // is named.
  write({ 'thesis.docx': 't'.repeat(30), 'film.mp4': 'f'.repeat(50), 'song.mp3': 's'.repeat(55) })
  const snapshot = take('song.mp3')
  expect(snapshot.isWhole).toBe(false)
  shell('for file in *.*; do echo x > "$file"; done')
  const lost = snapshots.changesSince(snapshot).filter(({ before }) => before && !('copy' in before))
  expect(brief(lost)).toEqual(['modified film.mp4'])
})

it('copies small named files even if the disk is nearly full', () => {
  snapshots = new SnapshotFolders(store, { ...usualLimits, spareBytes: Infinity, smallBytes: 20 })
  write({ 'large.txt': 'l'.repeat(30) })
  const paths = ['notes.md', 'large.txt', 'src', 'new.md'].map((name) => join(project, name))
  // `large.txt` has 30 bytes, over the 20 for small files, so the empty text stands for the path
  // itself. `new.md` doesn't exist and so has nothing to lose.
  expect(snapshots.findUnkept([project], paths)).toEqual([[], [''], [], []])
})

it('says which files have no copy', () => {
  write({ 'film.mp4': '', 'src/large.bin': '', 'dist/a.js': '', '.gitignore': 'dist\n' })
  // Extends the empty files to their size without writing any data.
  for (const name of ['film.mp4', 'src/large.bin']) truncateSync(join(project, name), 60_000_000)
  const paths = ['film.mp4', 'src', 'notes.md', 'dist', '', '../outside'].map((name) => join(project, name))
  // Names are relative to the path asked for: the same file is `large.bin` for `src` and
  // `src/large.bin` for the project. The last path is outside of the folders, so it keeps the
  // initial empty text.
  const unkept = [[''], ['large.bin'], [], [], ['film.mp4', 'src/large.bin'], ['']]
  expect(snapshots.findUnkept([project], paths).map((names) => names.toSorted())).toEqual(unkept)
  snapshots = new SnapshotFolders(join(top, 'data/other'), { ...usualLimits, folderFiles: 5 })
  // The project now has more than five files and is reported as a whole, while `src` is small
  // enough to be listed.
  unkept[4] = ['']
  expect(snapshots.findUnkept([project], paths)).toEqual(unkept)
})

// The root user can read files whatever their mode, so nothing would be unreadable.
it.skipIf(process.getuid?.() === 0)('reports files that it may not read', () => {
  chmodSync(join(project, 'notes.md'), 0)
  chmodSync(join(project, 'src/deep'), 0)
  const snapshot = take()
  expect(snapshot.problems).toEqual(['有 2 个文件或文件夹无法读取，不能撤销'])
  chmodSync(join(project, 'src/deep'), 0o755)
  chmodSync(join(project, 'src'), 0)
  // An unreadable folder says nothing about its files, so they must not be reported as deleted.
  expect(brief(snapshots.changesSince(snapshot))).toEqual(['modified src'])
  chmodSync(join(project, 'src'), 0o755)
  // `src/deep` was unreadable during the snapshot, so its file must not appear as new.
  expect(snapshots.changesSince(snapshot)).toEqual([])
})

it.skipIf(process.getuid?.() === 0)('knows the content of a file that has lost its read permission', () => {
  const snapshot = take()
  chmodSync(join(project, 'notes.md'), 0)
  const [change] = snapshots.changesSince(snapshot)
  expect(change).toMatchObject({ kind: 'modified', before: { mode: 0o644 }, after: { mode: 0 } })
  // The file can't be read now, but its content is known from the earlier copy, so this is no
  // problem to report.
  expect(take().problems).toEqual([])
})

it('records named files outside of the folders, too', () => {
  write({ '../settings': 'old' })
  // `../tool/config` doesn't exist yet; recording its absence lets it be reported as added later.
  // `../outside` is a folder, and those are not recorded outside of the given folders.
  const before = take('../settings', '../tool/config', '../outside')
  write({ '../settings': 'new', '../tool/config': 'new', '../other': 'new', '../outside/secret.txt': 'new' })
  const changes = snapshots.changesSince(before)
  expect(brief(changes)).toEqual(['added ../tool/config', 'modified ../settings'])
  expect(changes.find(({ kind }) => kind === 'modified')?.before).toMatchObject({ size: 3 })
})

it('records only the named paths of a folder that is too large, and reports that', () => {
  const limits = { ...usualLimits, folderFiles: 8 }
  snapshots = new SnapshotFolders(store, limits)
  const whole = take()
  write({ 'data/1': '', 'data/2': '', 'data/3': '', 'notes.md': 'x' })
  // The folder has outgrown the limit since the snapshot, so the new files in `data` aren't
  // reported, but a change to a known file still is.
  expect(brief(snapshots.changesSince(whole))).toEqual(['modified notes.md'])

  // The last two names lead to the same file, one through `out-link`. Its deletion must be
  // reported once, under its real place.
  const snapshot = take('src', 'notes.md', 'new.md', 'out-link/secret.txt', '../outside/secret.txt')
  expect(snapshot.problems).toEqual([`“${project}”太大，只有命令里写明的文件能撤销`])
  shell('rm -rf src notes.md run.sh data; echo x > new.md; rm ../outside/secret.txt')
  expect(brief(snapshots.changesSince(snapshot))).toEqual([
    'added new.md',
    'deleted ../outside/secret.txt',
    'deleted notes.md',
    'deleted src/a.js',
    'deleted src/deep/b.js',
  ])
})

it('keeps the copies that an undo or a running command needs, and the last snapshot of each folder', () => {
  const first = take()
  write({ 'notes.md': 'second' })
  take()
  write({ 'notes.md': 'third' })
  take()
  // This time is just before the first snapshot, so all copies count as recent and stay although
  // none is needed.
  snapshots.prune({ needed: [], since: first.folders[0]!.snapshot - 1 })
  expect(copies()).toEqual(expect.arrayContaining(['my notes\n', 'second', 'third']))
  const needed = readdirSync(join(store, 'copies')).filter((name) => copyOf(name) === 'my notes\n')
  // Only `Date` is faked. The copies have real file times, so they now appear to be an hour old.
  vi.useFakeTimers({ now: Date.now() + hour, toFake: ['Date'] })
  try {
    snapshots.prune({ needed, since: Date.now() })
    expect(() => snapshots.changesSince(first)).toThrow('已被清理')
    // `second` belongs to a forgotten snapshot and no undo needs it. `my notes` stays because it
    // is needed, `third` because the last snapshot uses it.
    expect(copies().toSorted()).toEqual(['a\n', 'b\n', 'my notes\n', 'third', 'true\n', '甲方\n'])
    // After 15 days even the last snapshot is over the limit of 14 days, so its copies go, too.
    snapshots.prune({ needed: [], since: Date.now() }, Date.now() + 15 * 24 * hour)
    expect(copies()).toEqual([])
  } finally {
    vi.useRealTimers()
  }
  expect(take().problems).toEqual([])
  expect(copies()).toContain('third')
})

it('deletes the largest copies if all take too much space, first those that can be made again', () => {
  snapshots = new SnapshotFolders(store, { ...usualLimits, storeBytes: 130 })
  write({ large: 'l'.repeat(100), middle: 'm'.repeat(60), 'small.txt': 's'.repeat(20) })
  take()
  const needed = readdirSync(join(store, 'copies')).filter((name) => /^[lms]{9}/.test(copyOf(name)))
  const later = Date.now() + 1000
  snapshots.prune({ needed, since: later }, later)
  // All copies take 205 bytes. Deleting the 25 that only the snapshot uses leaves 180, still over
  // 130, so the largest needed one goes as well, which leaves 80.
  expect(copies().toSorted()).toEqual(['m'.repeat(60), 's'.repeat(20)])
  rmSync(join(project, 'notes.md'))
  expect(take().problems).toEqual([])
  // `src/a.js` hasn't changed, but its copy was deleted, so the next snapshot must make it again.
  expect(copies()).toContain('a\n')
})

it('first deletes copies from the middle of tasks, and what is recent only if the disk is full', () => {
  const versions = ['1', '2', '3', '4'].map((version) => version.repeat(100))
  const usedAfter = (limits: Partial<Limits>) => {
    snapshots = new SnapshotFolders(store, { ...usualLimits, ...limits })
    for (const version of versions) {
      write({ 'notes.md': version })
      take()
    }
    const copiesWith = (texts: string[]) =>
      readdirSync(join(store, 'copies')).filter((name) => texts.includes(copyOf(name)))
    const needed = copiesWith(versions.slice(0, 3))
    expect(snapshots.isFull()).toBe(true)
    // All copies are recent, so the store limit applies only to versions 2 and 3 from the middle.
    // Deleting them takes 416 bytes to 216; the rest stays, although that is over 150.
    snapshots.prune({ needed, middle: copiesWith(versions.slice(1, 3)), since: Date.now() - hour })
    return versions.filter((version) => copies().includes(version))
  }
  expect(usedAfter({ storeBytes: 150 })).toEqual([versions[0], versions[3]])
  // With this much spare space demanded, the disk counts as full, and then being recent or needed
  // no longer protects a copy.
  expect(usedAfter({ spareBytes: 1e15 })).toEqual([])
})

it('starts again if the store was deleted', () => {
  take()
  // `snapshots` still has the log open in memory, so it must notice that the file is gone and
  // create the store anew.
  renameSync(store, join(top, 'gone'))
  const snapshot = take()
  write({ 'notes.md': 'x' })
  expect(brief(snapshots.changesSince(snapshot))).toEqual(['modified notes.md'])
})
