import { existsSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { setDefaultWorkspacePath } from '../folders/defaultWorkspace'
import { changeFile, deleteFile } from './changeFile'
import { type FileBackupService, getBackupService, initFileBackupService } from './FileBackupService'
import { saveText } from './saveText'

let root: string
let file: string
let backups: FileBackupService

beforeEach(async () => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'history-')))
  process.env.QUORVEL_USER_DATA = join(root, 'user-data')
  await setDefaultWorkspacePath(root)
  file = join(root, 'a.txt')
  writeFileSync(file, lines())
  initFileBackupService(root)
  backups = getBackupService()
})
afterEach(() => {
  delete process.env.QUORVEL_USER_DATA
  rmSync(root, { recursive: true, force: true })
})

const text = () => readFileSync(file, 'utf8')
const lines = (changed: Record<number, string> = {}) =>
  Array.from({ length: 20 }, (_, at) => `${changed[at] ?? `line ${at}`}\n`).join('')
/** A task writes one line anew. */
const change = async (at: number, line: string, taskId = 'task') => {
  const edit = (before = '') => ({ text: before.replace(`line ${at}\n`, `${line}\n`) })
  return (await changeFile(file, { taskId, workspacePath: root }, edit)).backupId!
}

it('takes back just one change: what the user and other tasks wrote elsewhere stays', async () => {
  const first = await change(2, 'by the first task', 'first')
  await change(10, 'by the second task', 'second')
  await saveText(file, text().replace('line 18', 'by hand'))
  const left = lines({ 10: 'by the second task', 18: 'by hand' })
  expect(await backups.undoTo(file, first)).toMatchObject({ restored: left })
  expect(text()).toBe(left)
  await backups.undoLatest(file)
  expect(text()).toBe(lines({ 18: 'by hand' }))
  expect(await backups.undoLatest(file)).toBeUndefined()
})

it('takes back all that a task changed from one change on', async () => {
  await change(1, 'earlier', 'earlier')
  const first = await change(2, 'one')
  await change(5, 'two')
  await change(8, 'by another', 'other')
  await change(11, 'three')
  await backups.undoTo(file, first)
  expect(text()).toBe(lines({ 1: 'earlier', 8: 'by another' }))
})

it('asks before it replaces what others wrote at the same place, and keeps that', async () => {
  const id = await change(2, 'by the task')
  await saveText(file, lines({ 2: 'by hand' }))
  await expect(backups.undoTo(file, id)).rejects.toThrow('又有改动')
  expect(text()).toBe(lines({ 2: 'by hand' }))
  const undone = await backups.undoTo(file, id, true)
  expect(text()).toBe(lines())
  expect(readFileSync(undone!.kept!, 'utf8')).toBe(lines({ 2: 'by hand' }))

  const { backupId } = await deleteFile(file, { taskId: 'task', workspacePath: root })
  writeFileSync(file, 'made anew')
  await expect(backups.undoTo(file, backupId!)).rejects.toThrow('又有改动')
})

it('does not count a backup whose write never came', async () => {
  const before = await change(2, 'changed')
  await backups.backup(file, 'killed', root) // and then the program was killed
  expect(await backups.getTaskBackupCount(file, 'task')).toEqual({ total: 1, task: 1, history: 0 })
  await change(5, 'later')
  expect(await backups.getTaskBackupCount(file, 'task')).toEqual({ total: 2, task: 2, history: 0 })
  await backups.undoTo(file, before)
  expect(text()).toBe(lines())
})

it("keeps the user's savings as one change, only for the open workspace, and not those of the program", async () => {
  const id = await change(2, 'by the task')
  for (let time = 0; time < 5; time++) await saveText(file, lines({ 2: 'by the task', 9: `${time}` }))
  expect(await backups.getTaskBackupCount(file, 'task')).toEqual({ total: 1, task: 1, history: 0 })
  expect(await backups.getDiff(file)).toEqual({
    original: lines({ 2: 'by the task' }),
    modified: lines({ 2: 'by the task', 9: '4' }),
  })
  await backups.undoTo(file, id)
  expect(text()).toBe(lines({ 9: '4' }))

  await setDefaultWorkspacePath(join(root, 'elsewhere'))
  const other = join(root, 'b.txt')
  await saveText(other, 'x')
  expect([existsSync(other), await backups.getDiff(other)]).toEqual([true, undefined])
})
