import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, readlinkSync, realpathSync, rmSync } from 'node:fs'
import { statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { SnapshotStore } from '../snapshots/SnapshotStore'
import { changeFile } from './changeFile'
import { ChangeTracker } from './ChangeTracker'
import { getBackupService, initFileBackupService } from './FileBackupService'

let root: string
let workspace: string
let snapshots: SnapshotStore

beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'tracker-')))
  workspace = join(root, 'project')
  mkdirSync(workspace)
  for (const name of ['论文.docx', 'data.csv', 'notes.md', 'shared.txt'])
    writeFileSync(join(workspace, name), `${name}\nlast line\n`)
  symlinkSync('notes.md', join(workspace, 'link'))
  initFileBackupService(workspace)
  snapshots = new SnapshotStore(join(root, 'data/snapshots'))
})
afterEach(() => {
  snapshots.close()
  rmSync(root, { recursive: true, force: true })
})

const text = (name: string) => readFileSync(join(workspace, name), 'utf8')
const track = (taskId: string) =>
  new ChangeTracker(snapshots).begin({ taskId, workspace, folders: [workspace], named: [] })
const run = (command: string) => execFileSync('sh', ['-c', command], { cwd: workspace })

it('takes what a command did into the history, and nothing of what others wrote meanwhile', async () => {
  const end = await track('task')
  run('> 论文.docx; rm data.csv; echo new > new.txt; ln -sf data.csv link; echo appended >> shared.txt')
  const byTool = { taskId: 'other', workspacePath: workspace }
  await changeFile(join(workspace, 'notes.md'), byTool, () => ({ text: 'by a tool\n' }))

  const { changes, problems } = await end()
  expect(problems).toEqual([])
  expect(changes.map(({ path, kind }) => `${kind} ${path.slice(workspace.length + 1)}`)).toEqual([
    'deleted data.csv',
    'modified link',
    'added new.txt',
    'modified shared.txt',
    'modified 论文.docx',
  ])
  run('rm -rf .git') // and whatever else happens later
  for (const { path, backupId } of changes) await getBackupService().undoTo(path, backupId!)
  for (const name of ['论文.docx', 'data.csv', 'shared.txt']) expect(text(name)).toBe(`${name}\nlast line\n`)
  expect(existsSync(join(workspace, 'new.txt'))).toBe(false)
  expect(readlinkSync(join(workspace, 'link'))).toBe('notes.md')
  expect(text('notes.md')).toBe('by a tool\n')
})

it('gives back a file whose rights were taken away, and says what no text can name', async () => {
  const end = await track('task')
  run('chmod 000 notes.md; chmod +x data.csv; printf x > "$(printf \'\\377\')"')
  const { changes, problems } = await end()
  expect(problems).toEqual(['有 1 个文件的名称无法识别，改动不能撤销'])
  expect(changes.map(({ path }) => path)).toEqual([join(workspace, 'notes.md')])
  await getBackupService().undoTo(changes[0]!.path, changes[0]!.backupId!)
  expect(statSync(join(workspace, 'notes.md')).mode & 0o777).toBe(0o644)
  expect(text('notes.md')).toBe('notes.md\nlast line\n')
})

it('two commands at once each keep what was theirs', async () => {
  const endFirst = await track('first')
  run('echo 1 > one.txt')
  const endSecond = await track('second')
  run('echo 2 > two.txt; echo 1 >> one.txt')
  const second = await endSecond()
  const first = await endFirst()
  const names = ({ changes }: typeof first) => changes.map(({ path }) => path.slice(workspace.length + 1))
  expect(names(second)).toEqual(['one.txt', 'two.txt'])
  // What the second one left is its own change; of the first nothing more can be told apart there.
  expect(names(first)).toEqual([])
})
