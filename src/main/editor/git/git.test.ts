/*
 * Runs the git operations on real repositories in a temporary folder and compares their answers
 * with what git and the disk say. `ask` goes through the bridge for the open subfolder `应用 a`,
 * while `git` works directly at the root of the repository, so the same file has different paths
 * in the two. Remote repositories are local bare ones, or local servers that stay silent. Tests
 * that clone first set `chosen`, the folder that the dialog will return.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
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

import { createServer, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { GitApi, GitFile, GitFileLogEntry } from '../../../shared/hostApi/git'
import { Bridge } from '../../bridge/bridge'
import { TestWindow } from '../../bridge/testWindow'
import { registerGitOperations } from './registerGitOperations'

let root: string
let window: TestWindow
/**
 * Read when the dialog would open; null means that the user cancels. It keeps its value from test
 * to test, so a test that clones has to set it first.
 */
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
  // The same name exists at the root and in the open folder, with different texts, so a path
  // resolved from the wrong folder shows up.
  write('top', 'repo/x.txt')
  write('folder', 'repo/应用 a/x.txt')
  write('old', 'repo/应用 a/旧 名.txt')
  // Read as a pattern, `[id].ts` matches `i.ts` but not itself. The neighbour `i.ts` thus reveals
  // a path that wasn't taken literally.
  write('id', 'repo/应用 a/[id].ts')
  write('i', 'repo/应用 a/i.ts')
  git('add', '-A')
  git('commit', '-qm', 'first ||| commit')
  const bridge = new Bridge()
  registerGitOperations(bridge, { chooseFolder: async () => chosen })
  window = new TestWindow(bridge)
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

/** Calls an operation for the subfolder that is open in the editor. */
const ask = <Name extends keyof GitApi>(name: Name, ...args: unknown[]) =>
  window.call<Awaited<ReturnType<GitApi[Name]>>>(`git.${name}`, at('repo/应用 a'), ...args)
/**
 * Puts each file into one line: both state letters, the former name if there is one, and the path.
 * A staged rename becomes `R  旧 名.txt 新 名.txt`, where the second space is the unchanged working
 * folder.
 */
const files = async () => {
  const answer = await ask('status')
  if ('error' in answer) throw new Error(answer.error)
  return answer.status.files.map(({ index, working_dir, from, path }: GitFile) =>
    [index + working_dir, ...(from ? [from] : []), path].join(' '),
  )
}
const success = { success: true }
const failed = (text = '') => ({ success: false, error: expect.stringContaining(text) })

it('shows the changes of a GBK file with a Chinese name', async () => {
  const gbk = (lines: string) => Buffer.concat([Buffer.from(lines), Buffer.from('bcdbb8f1a3ba', 'hex')]) // 价格：
  writeFileSync(at('repo/应用 a/旧 名.txt'), gbk(''))
  git('commit', '-qam', 'GBK')
  writeFileSync(at('repo/应用 a/旧 名.txt'), gbk('new '))
  // The text must arrive decoded, and the file name unquoted; by default git prints Chinese names
  // as escaped bytes.
  expect(await ask('diff', '旧 名.txt')).toEqual({
    diff: expect.stringMatching(/旧 名\.txt[^]*^-价格：$[^]*^\+new 价格：$/m),
  })
})

it('returns changed files relative to the open folder, and accepts these paths', async () => {
  git('mv', '应用 a/旧 名.txt', '应用 a/新 名.txt')
  for (const name of ['x.txt', '应用 a/x.txt', '应用 a/[id].ts', '应用 a/i.ts'])
    write('changed', 'repo', name)
  // The spaces at both ends belong to the name. In `??  新.txt ` below, the first space separates
  // and the second is part of the path, so trimming would lose the file.
  write('new', 'repo/应用 a/ 新.txt ')
  expect((await files()).toSorted()).toEqual(
    [' M [id].ts', ' M i.ts', ' M x.txt', ' M ../x.txt', 'R  旧 名.txt 新 名.txt', '??  新.txt '].toSorted(),
  )

  // Needs both names: limited to the new one, git would show a wholly added file instead of a
  // rename.
  const renamed = await ask('diffStaged', '新 名.txt', '旧 名.txt')
  expect(renamed).toEqual({ diff: expect.stringContaining('similarity index 100%') })
  expect(await ask('diff', '[id].ts')).toEqual({ diff: expect.stringMatching(/^-id\n[^]*\+changed$/m) })
  // With its trailing space, `i.ts ` would only appear in the header of a diff for the
  // neighbouring file.
  expect(await ask('diff', '[id].ts')).not.toEqual({ diff: expect.stringContaining('i.ts ') })

  expect(await ask('add', ['[id].ts', ' 新.txt '])).toEqual(success)
  // A staged rename is a deletion plus an addition, so both names are unstaged. The new file then
  // is untracked, and the old one is missing from the disk until `restore` brings it back.
  expect(await ask('unstage', ['旧 名.txt', '新 名.txt'])).toEqual(success)
  expect(await ask('restore', ['x.txt', '旧 名.txt'])).toEqual(success)
  expect((await files()).toSorted()).toEqual(
    ['M  [id].ts', ' M i.ts', ' M ../x.txt', '?? 新 名.txt', 'A   新.txt '].toSorted(),
  )
  expect(readFileSync(at('repo/x.txt'), 'utf8')).toBe('changed')
  expect(readFileSync(at('repo/应用 a/x.txt'), 'utf8')).toBe('folder')

  // Covers the whole repository, not just the open folder: `../x.txt` was still changed, and
  // nothing is left after the commit.
  expect(await ask('add', ['-A'])).toEqual(success)
  // A shell would execute parts of this message; it has to arrive in the log unchanged.
  const message = `说 "你好" $(touch x) \`touch y\``
  expect(await ask('commit', message)).toEqual(success)
  expect(await files()).toEqual([])
  expect(await ask('log', 10)).toMatchObject({ log: [{ message }, { message: 'first ||| commit' }] })
  expect(await ask('commit', 'nothing')).toEqual(failed('nothing to commit'))
})

it('waits while another program locks the index, but not forever', async () => {
  write('changed', 'repo/应用 a/x.txt')
  write('', 'repo/.git/index.lock')
  // Not awaited yet, because the lock is removed only by the timer set next. Git itself gives up
  // when it finds the lock, so the operation has to try again.
  const adding = ask('add', ['x.txt'])
  setTimeout(() => rmSync(at('repo/.git/index.lock')), 300)
  expect(await adding).toEqual(success)
  // Nobody removes this lock, so the operation must end with git's own error.
  write('', 'repo/.git/index.lock')
  expect(await ask('commit', 'second')).toEqual(failed('index.lock'))
})

it('switches, merges and deletes branches, and never mistakes a file for one', async () => {
  expect(await ask('branchCreate', '功能')).toEqual(success)
  expect(await ask('checkout', '功能')).toEqual(success)
  write('changed', 'repo/应用 a/x.txt')
  await Promise.all(Array.from({ length: 8 }, () => ask('add', ['x.txt']))) // without a queue, git would reject some
  // Replaces the commit on `功能` only, so `x.txt` now differs between the two branches. The refused
  // switch to `main` below depends on that.
  expect(await ask('amend', 'second')).toEqual(success)
  write('unsaved', 'repo/应用 a/x.txt')
  // Plain `git checkout x.txt` would take the name for a path and discard the unsaved text.
  for (const name of ['checkout', 'merge', 'revert'] as const)
    expect(await ask(name, 'x.txt')).toEqual(failed())
  expect(await ask('reset', 'mixed', 'x.txt')).toEqual(failed())
  expect(readFileSync(at('repo/应用 a/x.txt'), 'utf8')).toBe('unsaved')
  expect(await ask('checkout', 'main')).toEqual(failed('x.txt'))
  expect(await ask('reset', 'hard', 'HEAD')).toEqual(success)
  // Git marks a branch that is checked out in another folder, and colours add control characters.
  // Neither may end up in the names of the branches.
  git('worktree', 'add', '-q', at('beside'), 'main')
  git('config', 'color.ui', 'always')
  expect(await ask('branch')).toEqual({ branches: { current: '功能', all: ['main', '功能'] } })
  // Without a branch, `branch` returns git's description of the position, while `status` falls
  // back to plain `HEAD`.
  git('checkout', '-q', '--detach')
  expect(await ask('branch')).toMatchObject({ branches: { current: expect.stringContaining('HEAD') } })
  expect(await ask('status')).toMatchObject({ status: { current: 'HEAD' } })
})

it('stages no file with conflict markers, and can abort the merge', async () => {
  // Both branches change the only line of `x.txt`, which makes the merge stop with a conflict.
  git('switch', '-qc', '甲')
  write('ours', 'repo/应用 a/x.txt')
  git('commit', '-qam', '甲')
  git('switch', '-q', 'main')
  write('theirs', 'repo/应用 a/x.txt')
  git('commit', '-qam', '乙')
  expect(await ask('merge', '甲')).toEqual(failed('CONFLICT'))
  write('other', 'repo/应用 a/i.ts')
  // One file with markers makes the whole call fail, and `i.ts` isn't blamed: alone, it can be
  // staged.
  expect(await ask('add', ['-A'])).toEqual(failed('x.txt'))
  expect(await ask('add', ['x.txt'])).toEqual(failed('x.txt'))
  expect(await ask('add', ['i.ts'])).toEqual(success)
  expect(await ask('abortMerge')).toEqual(success)
  expect(readFileSync(at('repo/应用 a/x.txt'), 'utf8')).toBe('theirs')
  expect(await ask('merge', '甲')).toEqual(failed('CONFLICT'))
  // A text without markers counts as the resolution, so the same `-A` is now accepted.
  write('both', 'repo/应用 a/x.txt')
  expect(await ask('add', ['-A'])).toEqual(success)
  expect(await ask('commit', '合并')).toEqual(success)
})

it('runs the hooks of the project like a terminal, and takes paths with patterns literally', async () => {
  // Rejects a commit with staged `.ts` files, which it finds by a pattern. If the operations made
  // git take paths literally through the environment, the hook would inherit that, match nothing
  // and let the commit pass.
  const hook = `#!/bin/sh\ntest -z "$(git diff --cached --name-only -- '*.ts')" || { echo 不许提交 >&2; exit 1; }\n`
  write(hook, 'repo/.git/hooks/pre-commit')
  chmodSync(at('repo/.git/hooks/pre-commit'), 0o755)
  write('changed', 'repo/应用 a/[id].ts')
  write('changed', 'repo/应用 a/i.ts')
  expect(await ask('add', ['[id].ts'])).toEqual(success)
  // Only the named file is staged, not `i.ts`. With `-z`, git prints names unquoted and ends each
  // with a null character.
  expect(git('diff', '--cached', '--name-only', '-z')).toBe('应用 a/[id].ts\0')
  expect(await ask('commit', 'second')).toEqual(failed('不许提交'))
  expect(await ask('amend', 'second')).toEqual(failed('不许提交'))
})

/** Creates a second clone of the remote repository, in which a colleague works. */
function colleague(): (...args: string[]) => string {
  // The remote is bare, because git by default refuses a push to a branch that is checked out.
  // `-u` below makes `origin/main` the upstream that pulling and counting rely on.
  execFileSync('git', ['init', '-q', '-b', 'main', '--bare', at('remote.git')])
  git('remote', 'add', 'origin', at('remote.git'))
  git('push', '-qu', 'origin', 'main')
  execFileSync('git', ['clone', '-q', at('remote.git'), at('beside')])
  const run = (...args: string[]) =>
    execFileSync('git', args, { cwd: at('beside'), encoding: 'utf8', stdio: 'pipe' })
  run('config', 'user.name', 'b')
  run('config', 'user.email', 'b@b.test')
  return run
}

it('pulls commits of others, and pushes only after that', async () => {
  const theirs = colleague()
  write('theirs', 'beside/x.txt')
  theirs('commit', '-qam', '同事的')
  theirs('push', '-q')
  // The colleague changed the `x.txt` at the root, this is the one in the subfolder, so the two
  // commits merge without a conflict.
  write('mine', 'repo/应用 a/x.txt')
  git('commit', '-qam', '我的')
  write('not yet', 'repo/应用 a/i.ts')

  // A rejected push must only report the reason. The unchanged commit shows that it didn't pull on
  // its own.
  const before = git('rev-parse', 'HEAD')
  expect(await ask('push')).toEqual(failed('请先拉取'))
  expect(git('rev-parse', 'HEAD')).toBe(before)
  expect(await ask('pull')).toEqual(success)
  expect(readFileSync(at('repo/x.txt'), 'utf8')).toBe('theirs')
  // The uncommitted edit survives the pull.
  expect(await files()).toEqual([' M i.ts'])
  expect(await ask('push')).toEqual(success)
  theirs('pull', '-q')
  expect(readFileSync(at('beside/应用 a/x.txt'), 'utf8')).toBe('mine')
})

// Merging leaves 4 commits: the first, the colleague's, the own one and the merge. Rebasing puts
// the own commit on top of the colleague's, which makes 3.
it.each([
  { setting: undefined, unfinished: 'merge', commits: 4 },
  { setting: 'pull.rebase', unfinished: 'rebase', commits: 3 },
])('finishes and aborts a pull with conflicts: $unfinished', async ({ setting, unfinished, commits }) => {
  const theirs = colleague()
  write('theirs', 'beside/x.txt')
  theirs('commit', '-qam', '同事的')
  theirs('push', '-q')
  write('mine', 'repo/x.txt')
  git('commit', '-qam', '我的')
  if (setting) git('config', setting, 'true')

  expect(await ask('pull')).toEqual(failed('x.txt'))
  expect(await ask('status')).toMatchObject({ status: { unfinished } })
  // The same operation ends a merge and a rebase, so the editor needn't tell them apart.
  expect(await ask('abortMerge')).toEqual(success)
  expect(readFileSync(at('repo/x.txt'), 'utf8')).toBe('mine')
  // `toEqual` ignores properties that are undefined, so this also demands that no operation is
  // unfinished.
  expect(await ask('status')).toEqual({ status: { current: 'main', files: [] } })

  expect(await ask('pull')).toEqual(failed('x.txt'))
  write('both', 'repo/x.txt')
  expect(await ask('add', ['../x.txt'])).toEqual(success)
  // The message may be empty here, because git has already prepared one for the merge or the
  // rebased commit.
  expect(await ask('commit', '')).toEqual(success)
  expect(await ask('status')).toEqual({ status: { current: 'main', files: [] } })
  expect(git('log', '--format=%s').trim().split('\n')).toHaveLength(commits)
  expect(await ask('push')).toEqual(success)
})

it('stops a clone from a server that never responds, and leaves no files behind', async () => {
  // Accepts connections and sends nothing, so a clone hangs until it is stopped. Port 0 lets the
  // system pick a free one, which is known only after `listening`.
  const server = createServer(() => {}).listen(0, '127.0.0.1')
  await once(server, 'listening')
  chosen = root
  const cloning = window.call(
    'git.clone',
    `git://127.0.0.1:${(server.address() as AddressInfo).port}/shop.git`,
  )
  // The first progress event proves that the clone is running, so the stop can't come too early.
  await vi.waitFor(() => expect(window.events.map(({ name }) => name)).toContain('git.onCloneProgress'))
  await window.call('git.stop')
  expect(await cloning).toEqual({ canceled: true })
  expect(existsSync(at('shop'))).toBe(false)
  server.close()
})

it.each(['fetch', 'pull', 'push'] as const)('stops a %s that its server never answers', async (name) => {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  git('remote', 'add', 'origin', `git://127.0.0.1:${(server.address() as AddressInfo).port}/shop.git`)
  // Listens before the operation starts, so that the connection can't be missed.
  const connected = once(server, 'connection')
  const running = ask(name)
  await connected
  // Names no folder: stopping applies to what is running for the window. A stopped clone answers
  // `canceled`, these operations a failure.
  await window.call('git.stop')
  expect(await running).toEqual(failed('已取消'))
  server.close()
})

it('returns the commits of a file and what they changed, also under its former name', async () => {
  write('two', 'repo/应用 a/x.txt')
  git('commit', '-qam', 'changed')
  git('mv', '应用 a/x.txt', '应用 a/[新].txt')
  git('commit', '-qm', 'renamed')
  const { log } = (await ask('fileLog', '[新].txt')) as { log: GitFileLogEntry[] }
  expect(log.map(({ message }) => message)).toEqual(['renamed', 'changed', 'first ||| commit'])
  // Paths in the log are relative to the root of the repository, not to the open folder as in the
  // status.
  expect(log[0]).toMatchObject({ path: '应用 a/[新].txt', from: '应用 a/x.txt' })
  // The rename changed no text. The state before it is found only under the former name, `from`.
  expect(await ask('fileChange', log[0])).toEqual({ before: 'two', after: 'two' })
  expect(await ask('fileChange', log[1])).toEqual({ before: 'folder', after: 'two' })
  // The first commit has no parent to read from, which gives an empty text instead of an error.
  expect(await ask('fileChange', log[2])).toEqual({ before: '', after: 'folder' })
})

it('counts unpushed commits, and creates a new branch at its remote', async () => {
  // Without an upstream there is nothing to compare with, and the answer is 0 rather than an
  // error.
  expect(await ask('ahead')).toEqual({ ahead: 0 })
  expect(await ask('push')).toEqual(failed('还没有远程仓库'))
  execFileSync('git', ['init', '-q', '-b', 'main', '--bare', at('remote.git')])
  // The name and password in the address must not appear in the list of remotes.
  expect(await ask('remoteAdd', 'origin', `file://name:secret@${at('remote.git')}`)).toEqual(success)
  expect(await ask('remoteList')).toEqual({
    remotes: [{ name: 'origin', url: `file://${at('remote.git')}` }],
  })
  git('remote', 'set-url', 'origin', at('remote.git'))
  expect(await ask('pull')).toEqual(failed('请先推送'))
  // The first push also sets the upstream; without it, the next commit couldn't be counted as 1
  // ahead.
  expect(await ask('push')).toEqual(success)
  git('commit', '--allow-empty', '-qm', 'second')
  expect(await ask('ahead')).toEqual({ ahead: 1 })

  chosen = root
  const clone = (url: string) => window.call('git.clone', url)
  // The name of the new folder comes from the address: the slash and `.git` are dropped, which
  // leaves `remote`.
  expect(await clone(`${at('remote.git')}/`)).toEqual({ success: true, path: at('remote'), name: 'remote' })
  expect(existsSync(at('remote/x.txt'))).toBe(true)
  expect(await clone(at('missing'))).toEqual(failed('missing'))
  chosen = null
  expect(await clone(at('remote.git'))).toEqual({ canceled: true })
})

it('runs no programs that a repository or a name contains', async () => {
  // Leaves the file `ran` behind if anything starts it, so a single check at the end covers all
  // the attempts.
  write(`#!/bin/sh\ntouch '${at('ran')}'`, 'program')
  chmodSync(at('program'), 0o755)
  // Git would run the program named by this setting when it reads the status.
  git('config', 'core.fsmonitor', at('program'))
  await files()
  chosen = root
  // Taken as an option instead of an address, this would name a program for git to run.
  const option = `--upload-pack=${at('program')}`
  expect(await window.call('git.clone', option)).toEqual(failed())
  for (const name of ['checkout', 'branchCreate', 'branchDelete', 'merge', 'revert'] as const)
    expect(await ask(name, '--help')).toEqual(failed('--help'))
  // Git knows this mode, but the operation doesn't accept it.
  expect(await ask('reset', 'keep', 'HEAD')).toEqual(failed())
  // `-A` is accepted only by itself, not next to another option.
  expect(await ask('add', ['-f', '-A'])).toEqual(failed())
  expect(existsSync(at('ran'))).toBe(false)
})

it('handles a folder without a repository, and a repository without commits', async () => {
  // Git also searches the parent folders, so the answer holds only if the temporary folder isn't
  // inside a repository.
  renameSync(at('repo/.git'), at('gone'))
  expect(await ask('isRepo')).toEqual({ isRepo: false })
  expect(await ask('init')).toEqual(success)
  expect(await ask('isRepo')).toEqual({ isRepo: true })
  expect(await ask('branch')).toEqual({ branches: { current: '', all: [] } })
  // Taken before anything is staged, to compare with the state after unstaging.
  const all = await files()
  expect(all).toContain('?? [id].ts')
  expect(await ask('add', ['[id].ts', 'x.txt'])).toEqual(success)
  write('changed', 'repo/应用 a/x.txt')
  expect(await files()).toEqual(expect.arrayContaining(['A  [id].ts', 'AM x.txt', '?? i.ts']))
  // Before the first commit there is no `HEAD` to reset to, so the files have to leave the index
  // and stay on the disk. `x.txt` goes from `AM` back to `??`.
  expect(await ask('unstage', ['[id].ts', 'x.txt'])).toEqual(success)
  expect(await files()).toEqual(all)
})
