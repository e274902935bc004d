import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { SnapshotFolders } from '../../../workspace/snapshots/SnapshotFolders'
import { readCommands } from '../reading/readCommands'
import type { CommandPlace } from '../types'
import { findLoss } from './findLoss'

const folder = mkdtempSync(join(tmpdir(), 'repository-'))
const data = mkdtempSync(join(tmpdir(), 'copies-'))
afterAll(() => [folder, data].forEach((path) => rmSync(path, { recursive: true })))
const at = (path: string) => join(folder, path)
const git = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a', ...args], { cwd: folder })
const write = (...paths: string[]) => paths.forEach((path) => writeFileSync(at(path), path))

mkdirSync(at('src'))
mkdirSync(at('photos'))
write('a.txt', 'src/a.ts', '.gitignore')
writeFileSync(at('.gitignore'), '.env\nnode_modules\n')
git('init', '-q', '-b', 'main')
git('add', '.')
git('commit', '-qm', 'first')
git('branch', 'merged')
git('checkout', '-qb', 'topic')
git('commit', '-qm', 'topic', '--allow-empty')
git('checkout', '-qb', 'work', 'main')
git('commit', '-qm', 'second', '--allow-empty')
write('src/a.ts', 'new "1".txt', 'photos/一.jpg', '.env', 'staged.txt')
git('add', 'staged.txt')
writeFileSync(at('src/a.ts'), 'changed')

const snapshots = new SnapshotFolders(join(data, 'history'))
const findUnkept: CommandPlace['findUnkept'] = async (folders, paths) => snapshots.findUnkept(folders, paths)
const judge = (command: string, place: Partial<CommandPlace> = {}) =>
  findLoss(readCommands(command, folder), {
    folder,
    workspace: folder,
    findUnkept,
    ...place,
  })

it.each([
  'git checkout -- src/a.ts',
  'git checkout src',
  'git restore .',
  'git restore --staged --worktree .',
  'git checkout HEAD -- .',
  'git stash && git stash pop',
  'git reset --hard',
  'git reset --hard HEAD && git clean -n',
  'git checkout -f main',
  'git add -A; git reset --hard',
  'git branch -D merged',
  'git branch -M main',
  'git checkout -B merged main',
  'git rm --cached a.txt',
])('runs %s without asking, because everything can be restored', async (command) => {
  expect(await judge(command)).toBeUndefined()
})

it.each([
  ['git clean -fd', ['new "1".txt', 'photos/']],
  ['git clean -fdx -e photos', ['.env', 'new "1".txt']],
  ['git clean -f photos', ['photos/']],
  ['git rm -r src a.txt', ['src/', 'a.txt']],
  ['git reset; git clean -fd', ['工作区里的一些文件']],
  ["git rm '*.ts'", ['工作区里的 *.ts']],
])('lists the files that %s deletes', async (command, names) => {
  const loss = await judge(command)
  expect(loss).toMatchObject({ kind: 'confirm', isUndoable: true })
  expect(loss?.kind === 'confirm' && loss.deletes?.map(({ name }) => name)).toEqual(names)
})

it.each([
  'git branch -D topic',
  'git branch -f topic main',
  'git branch -M merged topic',
  'git checkout -B topic',
  'git update-ref refs/heads/topic main',
  'git reset --hard main',
  'git checkout topic && git reset --hard main',
  'git stash drop',
])('asks before %s, which deletes data that only the repository contains', async (command) =>
  expect(await judge(command)).toMatchObject({ reason: expect.stringContaining('提交') }),
)

it('asks before discarding changes without a backup', async () => {
  const discard = 'git checkout -- src'
  expect(await judge(discard, { findUnkept: undefined })).toMatchObject({ kind: 'confirm' })
  truncateSync(at('src/a.ts'), 60_000_000)
  expect(await judge(discard)).toMatchObject({ kind: 'confirm' })
  expect(await judge('git checkout -- a.txt')).toBeUndefined()
  truncateSync(at('staged.txt'), 60_000_000)
  expect(await judge('git checkout -f main')).toMatchObject({ reason: expect.stringContaining('staged.txt') })
})

it('asks before a project’s own script deletes tracked files', async () => {
  const scripts = { build: 'rm -rf photos && mkdir photos', wipe: 'rm -rf a.txt' }
  const readFile = (path: string) => (path.endsWith('package.json') ? JSON.stringify({ scripts }) : undefined)
  const place = { folder, workspace: folder, findUnkept }
  const run = (name: string) => findLoss(readCommands(`npm run ${name}`, folder, { readFile }), place)
  expect(await run('build')).toBeUndefined()
  expect(await run('wipe')).toMatchObject({ reason: '会删除 a.txt，可以撤销' })
})

it('runs no program from the settings of the repository', async () => {
  writeFileSync(at('.gitattributes'), '* filter=own\n')
  for (const name of ['filter.own.clean', 'filter.own.process', 'core.fsmonitor'])
    git('config', name, `touch ${at('ran')}; cat`)
  writeFileSync(at('a.txt'), 'A.txt')
  for (const command of ['git reset --hard', 'git clean -fdx', 'git restore .']) await judge(command)
  expect(existsSync(at('ran'))).toBe(false)
  git('diff-files')
  expect(existsSync(at('ran'))).toBe(true)
})
