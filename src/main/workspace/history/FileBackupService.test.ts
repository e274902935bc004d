import { appendFileSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs'
import { realpathSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { setDefaultWorkspacePath } from '../folders/defaultWorkspace'
import { changeFile, deleteFile } from './changeFile'
import { ChangeLog } from './ChangeLog'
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
  initFileBackupService()
  backups = getBackupService()
})
afterEach(() => {
  delete process.env.QUORVEL_USER_DATA
  rmSync(root, { recursive: true, force: true })
})

const text = () => readFileSync(file, 'utf8')
const lines = (changed: Record<number, string> = {}) =>
  Array.from({ length: 20 }, (_, at) => `${changed[at] ?? `line ${at}`}\n`).join('')
/** Replaces one line as a task does. */
const change = async (at: number, line: string, taskId = 'task') => {
  const edit = (before = '') => ({ text: before.split('\n').with(at, line).join('\n') })
  return (await changeFile(file, { taskId }, edit)).backupId!
}

const undo = (...ids: string[]) => backups.undo(ids.map((backupId) => ({ filePath: file, backupId })))

it('undoes one change and keeps what the user and other tasks wrote elsewhere in the file', async () => {
  const first = await change(2, 'by the first task', 'first')
  const second = await change(10, 'by the second task', 'second')
  await saveText(file, text().replace('line 18', 'by hand'))
  const left = lines({ 10: 'by the second task', 18: 'by hand' })
  const { kept } = await undo(first)
  expect(text()).toBe(left)
  expect(readFileSync(kept!, 'utf8')).toContain('by the first task')
  await undo(second)
  expect(text()).toBe(lines({ 18: 'by hand' }))
})

it('undoes several changes in any order', async () => {
  await change(1, 'earlier', 'earlier')
  const first = await change(2, 'one')
  const second = await change(2, 'one and two')
  await change(8, 'by another', 'other')
  const third = await change(11, 'three')
  await undo(second, third, first)
  expect(text()).toBe(lines({ 1: 'earlier', 8: 'by another' }))
})

it('asks before it overwrites changes by others in the same lines, and keeps a copy of them', async () => {
  const id = await change(2, 'by the task')
  const byHand = lines({ 2: 'by hand', 12: 'elsewhere' })
  await saveText(file, byHand)
  expect(await undo(id)).toMatchObject({ undone: [], left: [{ id, changedSince: true }] })
  expect(text()).toBe(byHand)
  const { kept } = await backups.undo([{ filePath: file, backupId: id }], true)
  expect(text()).toBe(lines({ 12: 'elsewhere' }))
  expect(readFileSync(kept!, 'utf8')).toBe(byHand)

  const { backupId } = await deleteFile(file, { taskId: 'task' })
  writeFileSync(file, 'made anew')
  expect(await undo(backupId!)).toMatchObject({ left: [{ changedSince: true }] })
})

it('ignores a backup whose write never happened', async () => {
  const before = await change(2, 'changed')
  await backups.backup(file, 'killed') // the program was killed before the write
  expect(await backups.getTaskBackupCount(file, 'task')).toEqual({ total: 1, task: 1, history: 0 })
  await change(5, 'later')
  expect(await backups.getTaskBackupCount(file, 'task')).toEqual({ total: 2, task: 2, history: 0 })
  await undo(before)
  expect(text()).toBe(lines({ 5: 'later' }))
})

it('combines the saves of the user into one change, and records only files in the open workspace', async () => {
  const id = await change(2, 'by the task')
  for (let time = 0; time < 5; time++) await saveText(file, lines({ 2: 'by the task', 9: `${time}` }))
  expect(await backups.getTaskBackupCount(file, 'task')).toEqual({ total: 1, task: 1, history: 0 })
  expect(await backups.getDiff(file)).toEqual({
    original: lines({ 2: 'by the task' }),
    modified: lines({ 2: 'by the task', 9: '4' }),
  })
  await undo(id)
  expect(text()).toBe(lines({ 9: '4' }))

  await setDefaultWorkspacePath(join(root, 'elsewhere'))
  const other = join(root, 'b.txt')
  await saveText(other, 'x')
  expect([existsSync(other), await backups.getDiff(other)]).toEqual([true, undefined])
})

it('imports backups that earlier program versions kept in the workspace', async () => {
  const id = '1700000000000-0a1b2c3d'
  const folder = join(root, '.rezazevar/backups/0123')
  mkdirSync(folder, { recursive: true })
  const former = { id, taskId: 'task', time: 1_700_000_000_000, existed: true, mode: 0o640 }
  writeFileSync(join(folder, 'index.json'), JSON.stringify({ file, backups: [former] }))
  writeFileSync(join(folder, `${id}.before`), 'long ago')
  writeFileSync(join(folder, `${id}.after`), lines())
  expect(await backups.getDiff(file, id)).toEqual({ original: 'long ago', modified: lines() })
  expect(existsSync(join(root, '.rezazevar'))).toBe(false)
  initFileBackupService() // as after a restart
  backups = getBackupService()
  await backups.dropOld()
  expect(await undo(id)).toMatchObject({ undone: [{ id }] })
  expect([text(), statSync(file).mode & 0o777]).toEqual(['long ago', 0o640])
})

it('still writes a file if its earlier backups cannot be imported', async () => {
  const folder = join(root, '.rezazevar/backups/0123')
  mkdirSync(join(folder, '1.undone'), { recursive: true }) // a folder in place of a file can't be copied
  writeFileSync(join(folder, 'index.json'), JSON.stringify({ file, backups: [] }))
  await undo(await change(2, 'changed'))
  expect(text()).toBe(lines())
  expect(existsSync(join(folder, 'index.json'))).toBe(true)
})

it('reads the change that follows an incomplete line in the log', async () => {
  const place = join(root, 'log')
  const log = new ChangeLog(place)
  await log.open()
  appendFileSync(join(place, 'log'), '{"change":{"id":"cut')
  await log.add([{ id: 'next', path: file, taskId: 't', time: 1, before: null }])
  const reopened = new ChangeLog(place)
  await reopened.open()
  expect(reopened.get('next')).toMatchObject({ path: file })
})

it('remembers undone changes after a restart, in a file that earlier program versions ignore', async () => {
  await undo(await change(2, 'undone'))
  expect(await initFileBackupService().undoneSince(0)).toMatchObject([{ path: file, taskId: 'task' }])
  expect(readFileSync(join(root, 'user-data/history/log'), 'utf8')).not.toContain('undone')
})

it('forgets changes after 14 days, and stores the same text once', async () => {
  const id = await change(2, 'changed')
  await undo(id)
  const again = await change(2, 'changed')
  const copies = await backups.dropOld()
  expect(new Set(copies).size).toBe(2)
  expect(readdirSync(join(root, 'user-data/history/copies')).toSorted()).toEqual(copies.toSorted())
  vi.useFakeTimers({ now: Date.now() + 15 * 86_400_000, toFake: ['Date'] })
  try {
    expect(await backups.dropOld()).toEqual([])
    expect(await undo(again)).toMatchObject({ undone: [], left: [{ id: again }] })
  } finally {
    vi.useRealTimers()
  }
})

it('compares the states before and after several changes', async () => {
  const other = join(root, 'other.txt')
  const write = async (path: string, text: string) =>
    (await changeFile(path, { taskId: 'task' }, () => ({ text }))).backupId!
  const [first, second] = [await write(file, 'changed'), await write(file, lines())]
  const states = await backups.statesOver([first, second, await write(other, 'new')])
  const { before, after } = states.get(file)!
  expect([before?.copy, await backups.textOf(before)]).toEqual([after?.copy, lines()])
  expect(states.get(other)?.before).toBeNull()
})

it('refuses a copy that a power failure has damaged, and leaves the file as it is', async () => {
  const id = await change(2, 'by a task')
  const copies = join(root, 'user-data/history/copies')
  for (const name of readdirSync(copies)) truncateSync(join(copies, name))
  const now = text()
  for (const mayReplace of [false, true])
    expect(await backups.undo([{ filePath: file, backupId: id }], mayReplace)).toMatchObject({
      undone: [],
      left: [{ id, error: '没有这个文件以前的完整副本，文件保持现状' }],
    })
  expect(text()).toBe(now)
  const next = await change(3, 'by the next one') // its former content needs a new copy
  expect((await undo(next)).left).toEqual([])
  expect(text()).toBe(now)
})

it('has the former content on the disk before a file changes, and the next one soon after', async () => {
  const copies = join(root, 'user-data/history/copies')
  const isFlushed = (content: string) =>
    readdirSync(copies).some(
      (name) =>
        readFileSync(join(copies, name), 'utf8') === content && !(statSync(join(copies, name)).mode & 0o200),
    )
  const before = text()
  await changeFile(file, { taskId: 'task' }, () => ({ text: 'new' }))
  expect(isFlushed(before)).toBe(true)
  await expect.poll(() => isFlushed('new')).toBe(true)
})

it('undoes a whole task without the copies from the middle of it', async () => {
  const before = text()
  const ids = [await change(2, 'one'), await change(2, 'two'), await change(2, 'three')]
  const copies = join(root, 'user-data/history/copies')
  for (const name of backups.middleCopies()) rmSync(join(copies, name), { force: true })
  expect(await undo(ids[2]!)).toMatchObject({ left: [{ id: ids[2] }] })
  expect(await undo(...ids)).toMatchObject({ left: [] })
  expect(text()).toBe(before)
})
