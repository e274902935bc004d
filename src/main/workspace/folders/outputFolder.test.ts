/*
 * Checks how a folder for a task's files is found and how a refused action is tried again after a
 * folder dialog. Each test gets a fresh temporary root that doubles as the user data folder, so
 * remembered grants land there and vanish with it. Functions that return a path, or null for a
 * cancelled question, stand for the dialog.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createFolderGrant } from './folderGrant'
import { createOutputDirResolver } from './outputFolder'

let root: string
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'output-'))
  // Has to be set before a resolver is created, because the path of its grants file is fixed at
  // that moment.
  process.env.QUORVEL_USER_DATA = root
  writeFileSync(join(root, 'file'), '') // a folder below a file can't be created, not even by root
})
afterEach(() => {
  delete process.env.QUORVEL_USER_DATA
  rmSync(root, { recursive: true, force: true })
})

const at = (name: string) => join(root, name)

// Names are relative to the root. In '../../x' the slashes become underscores, which leaves one
// harmless name, '.._.._x'; a bare '..' is dropped, so the base folder itself is used.
it.each([
  [{}, undefined, 'fallback', true],
  [{}, 'task-1', 'fallback/task-1', true],
  [{ workspacePath: 'w', outputDir: 'out' }, 'task-1', 'out/task-1', false],
  [{ workspacePath: 'w' }, '../../x', 'w/.._.._x', false],
  [{ workspacePath: 'w' }, '..', 'w', false],
])('returns the folder for %j and task %s', async (context, taskId, dir, fallbackUsed) => {
  const resolve = createOutputDirResolver({ chooseFolder: async () => null })
  const absolute = Object.fromEntries(Object.entries(context).map(([key, name]) => [key, at(name)]))
  const answer = await resolve(absolute, { fallbackDir: at('fallback'), taskId, useTaskSubDir: true })
  expect(answer).toEqual({ dir: at(dir), fallback: false, fallbackUsed })
})

it('asks once for another folder, and reuses it afterwards', async () => {
  mkdirSync(at('chosen'))
  const chooseFolder = vi.fn(async () => at('chosen'))
  const wanted = at('file/out')
  const options = { fallbackDir: at('fallback') }
  const resolve = createOutputDirResolver({ chooseFolder })
  // Both calls have the same base, so the second awaits the question that the first has stored.
  const answers = await Promise.all([1, 2].map(() => resolve({ outputDir: wanted }, options)))
  expect(chooseFolder).toHaveBeenCalledOnce()
  for (const answer of answers)
    expect(answer).toEqual({
      dir: at('chosen'),
      fallback: true,
      fallbackUsed: true,
      reason: `输出目录 ${wanted} 无写权限，已使用您选择的目录：${at('chosen')}（已记住，后续任务自动复用）`,
    })

  // A new resolver remembers no questions, so this answer can only come from the grants file.
  const later = createOutputDirResolver({ chooseFolder: async () => null })
  expect((await later({ outputDir: wanted }, options)).reason).toContain('已使用您之前授权的目录')
  rmSync(at('chosen'), { recursive: true })
  // Deleting the folder alone wouldn't do, since the usability check would create it again. A file
  // in its place makes that fail.
  writeFileSync(at('chosen'), '')
  expect(await later({ outputDir: wanted }, options)).toMatchObject({
    dir: at('fallback'),
    reason: `输出目录 ${wanted} 不可用或无写权限，已回退到默认输出目录`,
  })
  expect(JSON.parse(readFileSync(at('output-dir-grants.json'), 'utf8'))).toEqual({})
})

it('asks for access only if the system has denied it, and then tries again', async () => {
  const refused = Object.assign(new Error('EACCES: permission denied'), { code: 'EACCES' })
  const chooseFolder = vi
    .fn<() => Promise<string | null>>()
    .mockResolvedValueOnce('/a')
    .mockResolvedValue(null)
  // The second argument turns the question on for every platform; by default only macOS asks.
  const withFolderGrantRetry = createFolderGrant({ chooseFolder }, true)
  const action = vi.fn<() => Promise<string>>().mockRejectedValueOnce(refused).mockResolvedValueOnce('done')
  expect(await withFolderGrantRetry('读取', '/a/b.txt', action)).toBe('done')
  expect(chooseFolder).toHaveBeenCalledWith(
    expect.objectContaining({ defaultPath: '/a', message: '读取：\n/a' }),
  )

  const refuse = () => Promise.reject(refused)
  await expect(withFolderGrantRetry('读取', '/a/b', refuse)).rejects.toThrow(
    'permission denied（已取消授权）',
  )
  await expect(withFolderGrantRetry('读取', '/a/b', () => Promise.reject(new Error('x')))).rejects.toThrow(
    /^x$/,
  )
  // One dialog was granted and one cancelled. The plain error 'x' is no refusal, so it opened
  // none.
  expect(chooseFolder).toHaveBeenCalledTimes(2)
})
