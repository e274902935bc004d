import { failure, messageOf, succeeded } from '../../../shared/result'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import type { Bridge } from '../../bridge/bridge'
import type { DesktopShell } from '../../desktop/DesktopShell'
import { absolutePath, placeIn } from '../../workspace/folders/pathRules'
import { runGit } from '../../workspace/runGit'
import { refuseMarkedConflicts } from './refuseMarkedConflicts'
import {
  countAhead,
  isRepository,
  readBranches,
  readDiff,
  readLog,
  readRemotes,
  readStatus,
} from './readRepository'

/** Answers `git.*` with the user's own git. */
export function registerGitOperations(bridge: Bridge, shell: Pick<DesktopShell, 'chooseFolder'>): void {
  answerReading(bridge)
  answerChanges(bridge)
  answerRemotes(bridge)
  bridge.handle('git', { clone: (url) => clone(url, shell).catch(failure) })
}

function answerReading(bridge: Bridge): void {
  const failed = (error: unknown) => ({ error: messageOf(error) })
  const read = <Answer>(repo: string, look: (folder: string) => Promise<Answer>) =>
    Promise.resolve(repo).then(absolutePath).then(look)
  bridge.handle('git', {
    isRepo: (repo) =>
      read(repo, isRepository).then(
        (isRepo) => ({ isRepo }),
        (error) => ({ isRepo: false, ...failed(error) }),
      ),
    hasAuthor: (repo) =>
      read(repo, (folder) => runGit(['var', 'GIT_COMMITTER_IDENT'], { folder })).then(
        () => true,
        () => false,
      ),
    status: (repo) => read(repo, readStatus).then((status) => ({ status }), failed),
    log: (repo, count) =>
      read(repo, (folder) => readLog(folder, count || 20)).then((log) => ({ log }), failed),
    branch: (repo) => read(repo, readBranches).then((branches) => ({ branches }), failed),
    ahead: (repo) =>
      read(repo, countAhead).then(
        (ahead) => ({ ahead }),
        () => ({ ahead: 0 }), // there is nothing to be ahead of
      ),
    diff: (repo, path) =>
      read(repo, (folder) => readDiff(folder, [], [path])).then((diff) => ({ diff }), failed),
    diffStaged: (repo, path, from) =>
      read(repo, (folder) => readDiff(folder, ['--staged', '-M'], from ? [from, path] : [path])).then(
        (diff) => ({ diff }),
        failed,
      ),
    remoteList: (repo) => read(repo, readRemotes).then((remotes) => ({ remotes }), failed),
  })
}

/** One at a time in a folder: git refuses a second that writes its index. */
function answerChanges(bridge: Bridge): void {
  const queue = new KeyedQueue()
  const change = (repo: string, args: string[], input?: string) =>
    queue.run(repo, () => runGit(args, { folder: absolutePath(repo), input }))
  /** A command line has no room for thousands of paths. */
  const changePaths = async (repo: string, args: string[], paths: string[]) => {
    if (paths.length === 0) return
    await change(repo, [...args, '--pathspec-from-file=-', '--pathspec-file-nul'], paths.join('\0'))
  }
  bridge.handle('git', {
    init: done((repo) => change(repo, ['init'])),
    setAuthor: done(async (name, email) => {
      await runGit(['config', '--global', 'user.name', name])
      await runGit(['config', '--global', 'user.email', email])
    }),
    add: done(async (repo, paths) => {
      const isAll = paths.length === 1 && paths[0] === '-A'
      await refuseMarkedConflicts(absolutePath(repo), isAll ? undefined : paths)
      if (isAll) await change(repo, ['add', '-A'])
      else await changePaths(repo, ['add'], paths)
    }),
    unstage: done((repo, paths) => changePaths(repo, ['reset', '-q'], paths)),
    restore: done((repo, paths) => changePaths(repo, ['restore'], paths)),
    commit: done((repo, message) => change(repo, ['commit', '-m', message])),
    amend: done((repo, message) => change(repo, ['commit', '--amend', '-m', message])),
    revert: done((repo, hash) => change(repo, ['revert', '--no-edit', named(hash)])),
    reset: done((repo, mode, target) => {
      if (!['soft', 'mixed', 'hard'].includes(mode)) throw new Error(`没有这种重置方式：${mode}`)
      return change(repo, ['reset', `--${mode}`, named(target), '--'])
    }),
    checkout: done((repo, branch) => change(repo, ['checkout', named(branch), '--'])),
    branchCreate: done((repo, name) => change(repo, ['branch', '--', named(name)])),
    branchDelete: done((repo, name) => change(repo, ['branch', '-d', '--', named(name)])),
    merge: done((repo, branch) => change(repo, ['merge', '--', named(branch)])),
    abortMerge: done((repo) => change(repo, ['reset', '--merge'])),
  })
}

function answerRemotes(bridge: Bridge): void {
  const git = (repo: string, ...args: string[]) => runGit(args, { folder: absolutePath(repo) })
  bridge.handle('git', {
    remoteAdd: done((repo, name, url) => git(repo, 'remote', 'add', '--', named(name), named(url))),
    fetch: done((repo) => git(repo, 'fetch')),
    pull: done((repo) => git(repo, 'pull')),
    // A new branch has nowhere to go yet.
    push: done((repo) => git(repo, '-c', 'push.autoSetupRemote=true', 'push')),
  })
}

async function clone(url: string, shell: Pick<DesktopShell, 'chooseFolder'>) {
  const address = named(url)
  const parent = await shell.chooseFolder({ title: '选择克隆目标文件夹', canCreate: true })
  if (!parent) return { canceled: true as const }
  const last = address.split(/[/\\:]/).findLast(Boolean) ?? ''
  const name = last.replace(/\.git$/, '') || 'repo'
  const path = placeIn(parent, name)
  await runGit(['clone', '--quiet', '--', address, path])
  return { success: true as const, path, name }
}

/** A branch, commit or address. git would take one that begins with "-" for an option, which may run a program. */
function named(text: string): string {
  if (!text || text.startsWith('-')) throw new Error(`不能使用这个名称：${text}`)
  return text
}

const done =
  <Args extends unknown[]>(action: (...args: Args) => Promise<unknown>) =>
  (...args: Args) =>
    succeeded(() => action(...args))
