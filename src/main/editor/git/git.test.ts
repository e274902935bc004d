import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { GitApi, GitFile } from '../../../shared/hostApi/git'
import { Bridge } from '../../bridge/bridge'
import { TestWindow } from '../../bridge/testWindow'
import { registerGitOperations } from './registerGitOperations'

let root: string
let window: TestWindow
let chosen: string | null
const at = (...names: string[]) => join(root, ...names)
const write = (text: string, ...names: string[]) => writeFileSync(at(...names), text)
const git = (...args: string[]) =>
  execFileSync('git', args, { cwd: at('repo'), encoding: 'utf8', stdio: 'pipe' })

beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'git-')))
  mkdirSync(at('repo/应用 a/a'), { recursive: true })
  git('init', '-q', '-b', 'main')
  git('config', 'user.name', 'a')
  git('config', 'user.email', 'a@a.test')
  write('top', 'repo/x.txt')
  write('folder', 'repo/应用 a/x.txt')
  write('old', 'repo/应用 a/旧 名.txt')
  write('id', 'repo/应用 a/[id].ts')
  write('i', 'repo/应用 a/i.ts')
  git('add', '-A')
  git('commit', '-qm', 'first ||| commit')
  const bridge = new Bridge()
  registerGitOperations(bridge, { chooseFolder: async () => chosen })
  window = new TestWindow(bridge)
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

/** Asks for something in the sub-folder that is open. */
const ask = <Name extends keyof GitApi>(name: Name, ...args: unknown[]) =>
  window.call<Awaited<ReturnType<GitApi[Name]>>>(`git.${name}`, at('repo/应用 a'), ...args)
const files = async () => {
  const answer = await ask('status')
  if ('error' in answer) throw new Error(answer.error)
  return answer.status.files.map(({ index, working_dir, from, path }: GitFile) =>
    [index + working_dir, ...(from ? [from] : []), path].join(' '),
  )
}
const success = { success: true }
const failed = (text = '') => ({ success: false, error: expect.stringContaining(text) })

it('names what has changed from the open folder, and takes these names back', async () => {
  git('mv', '应用 a/旧 名.txt', '应用 a/新 名.txt')
  for (const name of ['x.txt', '应用 a/x.txt', '应用 a/[id].ts', '应用 a/i.ts'])
    write('changed', 'repo', name)
  write('new', 'repo/应用 a/ 新.txt ')
  expect((await files()).toSorted()).toEqual(
    [' M [id].ts', ' M i.ts', ' M x.txt', ' M ../x.txt', 'R  旧 名.txt 新 名.txt', '??  新.txt '].toSorted(),
  )

  const renamed = await ask('diffStaged', '新 名.txt', '旧 名.txt')
  expect(renamed).toEqual({ diff: expect.stringContaining('similarity index 100%') })
  expect(await ask('diff', '[id].ts')).toEqual({ diff: expect.stringMatching(/^-id\n[^]*\+changed$/m) })
  expect(await ask('diff', '[id].ts')).not.toEqual({ diff: expect.stringContaining('i.ts ') })

  expect(await ask('add', ['[id].ts', ' 新.txt '])).toEqual(success)
  expect(await ask('unstage', ['旧 名.txt', '新 名.txt'])).toEqual(success)
  expect(await ask('restore', ['x.txt', '旧 名.txt'])).toEqual(success)
  expect((await files()).toSorted()).toEqual(
    ['M  [id].ts', ' M i.ts', ' M ../x.txt', '?? 新 名.txt', 'A   新.txt '].toSorted(),
  )
  expect(readFileSync(at('repo/x.txt'), 'utf8')).toBe('changed')
  expect(readFileSync(at('repo/应用 a/x.txt'), 'utf8')).toBe('folder')

  expect(await ask('add', ['-A'])).toEqual(success)
  const message = `说 "你好" $(touch x) \`touch y\``
  expect(await ask('commit', message)).toEqual(success)
  expect(await files()).toEqual([])
  expect(await ask('log', 10)).toMatchObject({ log: [{ message }, { message: 'first ||| commit' }] })
  expect(await ask('commit', 'nothing')).toEqual(failed('nothing to commit'))
})

it('waits while another program holds the index, but not for ever', async () => {
  write('changed', 'repo/应用 a/x.txt')
  write('', 'repo/.git/index.lock')
  const adding = ask('add', ['x.txt'])
  setTimeout(() => rmSync(at('repo/.git/index.lock')), 300)
  expect(await adding).toEqual(success)
  write('', 'repo/.git/index.lock')
  expect(await ask('commit', 'second')).toEqual(failed('index.lock'))
})

it('switches, merges and deletes branches, and never takes a file for one', async () => {
  expect(await ask('branchCreate', '功能')).toEqual(success)
  expect(await ask('checkout', '功能')).toEqual(success)
  write('changed', 'repo/应用 a/x.txt')
  await Promise.all(Array.from({ length: 8 }, () => ask('add', ['x.txt']))) // git alone lets one of them fail
  expect(await ask('amend', 'second')).toEqual(success)
  write('unsaved', 'repo/应用 a/x.txt')
  for (const name of ['checkout', 'merge', 'revert'] as const)
    expect(await ask(name, 'x.txt')).toEqual(failed())
  expect(await ask('reset', 'mixed', 'x.txt')).toEqual(failed())
  expect(readFileSync(at('repo/应用 a/x.txt'), 'utf8')).toBe('unsaved')
  expect(await ask('checkout', 'main')).toEqual(failed('x.txt'))
  expect(await ask('reset', 'hard', 'HEAD')).toEqual(success)
  git('worktree', 'add', '-q', at('beside'), 'main')
  git('config', 'color.ui', 'always')
  expect(await ask('branch')).toEqual({ branches: { current: '功能', all: ['main', '功能'] } })
  git('checkout', '-q', '--detach')
  expect(await ask('branch')).toMatchObject({ branches: { current: expect.stringContaining('HEAD') } })
  expect(await ask('status')).toMatchObject({ status: { current: 'HEAD' } })
})

it('stages no file in which a conflict is still marked, and goes back to before the merge', async () => {
  git('switch', '-qc', '甲')
  write('ours', 'repo/应用 a/x.txt')
  git('commit', '-qam', '甲')
  git('switch', '-q', 'main')
  write('theirs', 'repo/应用 a/x.txt')
  git('commit', '-qam', '乙')
  expect(await ask('merge', '甲')).toEqual(failed('CONFLICT'))
  write('other', 'repo/应用 a/i.ts')
  expect(await ask('add', ['-A'])).toEqual(failed('x.txt'))
  expect(await ask('add', ['x.txt'])).toEqual(failed('x.txt'))
  expect(await ask('add', ['i.ts'])).toEqual(success)
  expect(await ask('abortMerge')).toEqual(success)
  expect(readFileSync(at('repo/应用 a/x.txt'), 'utf8')).toBe('theirs')
  expect(await ask('merge', '甲')).toEqual(failed('CONFLICT'))
  write('both', 'repo/应用 a/x.txt')
  expect(await ask('add', ['-A'])).toEqual(success)
  expect(await ask('commit', '合并')).toEqual(success)
})

it('tells how far a branch is ahead, and gives a new one a place at its remote', async () => {
  expect(await ask('ahead')).toEqual({ ahead: 0 })
  execFileSync('git', ['init', '-q', '-b', 'main', '--bare', at('remote.git')])
  expect(await ask('remoteAdd', 'origin', `file://name:secret@${at('remote.git')}`)).toEqual(success)
  expect(await ask('remoteList')).toEqual({
    remotes: [{ name: 'origin', url: `file://${at('remote.git')}` }],
  })
  git('remote', 'set-url', 'origin', at('remote.git'))
  expect(await ask('push')).toEqual(success)
  git('commit', '--allow-empty', '-qm', 'second')
  expect(await ask('ahead')).toEqual({ ahead: 1 })

  chosen = root
  const clone = (url: string) => window.call('git.clone', url)
  expect(await clone(`${at('remote.git')}/`)).toEqual({ success: true, path: at('remote'), name: 'remote' })
  expect(existsSync(at('remote/x.txt'))).toBe(true)
  expect(await clone(at('missing'))).toEqual(failed('missing'))
  chosen = null
  expect(await clone(at('remote.git'))).toEqual({ canceled: true })
})

it('runs nothing that a repository or a name asks for', async () => {
  write(`#!/bin/sh\ntouch '${at('ran')}'`, 'program')
  chmodSync(at('program'), 0o755)
  git('config', 'core.fsmonitor', at('program'))
  await files()
  chosen = root
  const option = `--upload-pack=${at('program')}`
  expect(await window.call('git.clone', option)).toEqual(failed())
  for (const name of ['checkout', 'branchCreate', 'branchDelete', 'merge', 'revert'] as const)
    expect(await ask(name, '--help')).toEqual(failed('--help'))
  expect(await ask('reset', 'keep', 'HEAD')).toEqual(failed())
  expect(await ask('add', ['-f', '-A'])).toEqual(failed())
  expect(existsSync(at('ran'))).toBe(false)
})

it('tells of a folder without a repository, and of one without commits', async () => {
  renameSync(at('repo/.git'), at('gone'))
  expect(await ask('isRepo')).toEqual({ isRepo: false })
  expect(await ask('init')).toEqual(success)
  expect(await ask('isRepo')).toEqual({ isRepo: true })
  expect(await ask('branch')).toEqual({ branches: { current: '', all: [] } })
  const all = await files()
  expect(all).toContain('?? [id].ts')
  expect(await ask('add', ['[id].ts', 'x.txt'])).toEqual(success)
  write('changed', 'repo/应用 a/x.txt')
  expect(await files()).toEqual(expect.arrayContaining(['A  [id].ts', 'AM x.txt', '?? i.ts']))
  expect(await ask('unstage', ['[id].ts', 'x.txt'])).toEqual(success)
  expect(await files()).toEqual(all)
})
