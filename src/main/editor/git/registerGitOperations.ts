import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { failure, messageOf, operationResult } from '../../../shared/result'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import type { PartOf } from '../../../shared/hostApi/hostApi'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import type { DesktopShell } from '../../desktop/DesktopShell'
import { absolutePath, pathOfNewEntry } from '../../workspace/folders/pathRules'
import { literalPath, runGit } from '../../workspace/runGit'
import { refuseMarkedConflicts } from './refuseMarkedConflicts'
import {
  countAhead,
  isRepository,
  readBranches,
  readConflicts,
  readDiff,
  readFileChange,
  readFileLog,
  readLog,
  readRemotes,
  readStatus,
  readUnfinished,
} from './readRepository'

/** Registers `git.*`, which runs the installed git. */
export function registerGitOperations(bridge: Bridge, shell: Pick<DesktopShell, 'chooseFolder'>): void {
  const connections = new Connections(bridge)
  bridge.handle('git', {
    ...reading(),
    ...changes(),
    ...remotes(connections),
    ...cloning(bridge, shell, connections),
    stop: () => connections.stop(),
  })
}

/** The commands that wait for a server, so that the user can stop them. Each window runs one at a time. */
class Connections {
  private readonly running = new Map<ShellWindow, AbortController>()

  constructor(private readonly bridge: Bridge) {}

  async run<Result>(connect: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const window = this.bridge.callingWindow()!
    const stop = new AbortController()
    this.running.set(window, stop)
    const forgetPage = window.onPageGone(() => stop.abort())
    try {
      return await connect(stop.signal)
    } finally {
      forgetPage()
      if (this.running.get(window) === stop) this.running.delete(window)
    }
  }

  stop(): void {
    this.running.get(this.bridge.callingWindow()!)?.abort()
  }
}

function reading() {
  const failed = (error: unknown) => ({ error: messageOf(error) })
  const read = <Answer>(repo: string, look: (folder: string) => Promise<Answer>) =>
    Promise.resolve(repo).then(absolutePath).then(look)
  return {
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
    fileLog: (repo, path) =>
      read(repo, (folder) => readFileLog(folder, path)).then((log) => ({ log }), failed),
    fileChange: (repo, { hash, path, from }) =>
      read(repo, (folder) => readFileChange(folder, checkedName(hash), path, from)).then(
        (texts) => texts,
        failed,
      ),
    branch: (repo) => read(repo, readBranches).then((branches) => ({ branches }), failed),
    ahead: (repo) =>
      read(repo, countAhead).then(
        (ahead) => ({ ahead }),
        () => ({ ahead: 0 }), // for example, no remote branch exists
      ),
    diff: (repo, path) =>
      read(repo, (folder) => readDiff(folder, [], [path])).then((diff) => ({ diff }), failed),
    diffStaged: (repo, path, from) =>
      read(repo, (folder) => readDiff(folder, ['--staged', '-M'], from ? [from, path] : [path])).then(
        (diff) => ({ diff }),
        failed,
      ),
    remoteList: (repo) => read(repo, readRemotes).then((remotes) => ({ remotes }), failed),
  } satisfies PartOf<'git'>
}

/** Operations that change the repository. They run one at a time per folder, because git locks its index. */
function changes() {
  const queue = new KeyedQueue()
  const change = (repo: string, args: string[], input?: string) =>
    queue.run(repo, () => runGit(args, { folder: absolutePath(repo), input, isChange: true }))
  /** Passes paths over standard input, because a command line is too short for thousands of them. */
  const changePaths = async (repo: string, args: string[], paths: string[]) => {
    if (paths.length === 0) return
    const input = paths.map(literalPath).join('\0')
    await change(repo, [...args, '--pathspec-from-file=-', '--pathspec-file-nul'], input)
  }
  const commit = async (repo: string, message: string) => {
    const unfinished = await readUnfinished(absolutePath(repo))
    if (message) await change(repo, ['commit', '-m', message])
    else if (unfinished !== 'rebase') await change(repo, ['commit', '--no-edit', '--cleanup=strip'])
    if (unfinished === 'rebase')
      await explainConflicts(repo, () => change(repo, [...noEditor, 'rebase', '--continue']))
  }
  return {
    init: asResult((repo) => change(repo, ['init'])),
    setAuthor: asResult(async (name, email) => {
      await runGit(['config', '--global', 'user.name', name])
      await runGit(['config', '--global', 'user.email', email])
    }),
    add: asResult(async (repo, paths) => {
      const isAll = paths.length === 1 && paths[0] === '-A'
      await refuseMarkedConflicts(absolutePath(repo), isAll ? undefined : paths)
      if (isAll) await change(repo, ['add', '-A'])
      else await changePaths(repo, ['add'], paths)
    }),
    unstage: asResult((repo, paths) => changePaths(repo, ['reset', '-q'], paths)),
    restore: asResult((repo, paths) => changePaths(repo, ['restore'], paths)),
    commit: asResult(commit),
    amend: asResult((repo, message) => change(repo, ['commit', '--amend', '-m', message])),
    revert: asResult((repo, hash) =>
      explainConflicts(repo, () => change(repo, ['revert', '--no-edit', checkedName(hash)])),
    ),
    reset: asResult((repo, mode, target) => {
      if (!['soft', 'mixed', 'hard'].includes(mode)) throw new Error(`没有这种重置方式：${mode}`)
      return change(repo, ['reset', `--${mode}`, checkedName(target), '--'])
    }),
    checkout: asResult((repo, branch) => change(repo, ['checkout', checkedName(branch), '--'])),
    branchCreate: asResult((repo, name) => change(repo, ['branch', '--', checkedName(name)])),
    branchDelete: asResult((repo, name) => change(repo, ['branch', '-d', '--', checkedName(name)])),
    merge: asResult((repo, branch) =>
      explainConflicts(repo, () => change(repo, ['merge', '--', checkedName(branch)])),
    ),
    abortMerge: asResult(async (repo) => {
      const isRebase = (await readUnfinished(absolutePath(repo))) === 'rebase'
      await change(repo, isRebase ? ['rebase', '--abort'] : ['reset', '--merge'])
    }),
  } satisfies PartOf<'git'>
}

function remotes(connections: Connections) {
  const git = (repo: string, ...args: string[]) =>
    runGit(args, { folder: absolutePath(repo), isChange: true })
  const fetch = async (repo: string) => {
    await checkRemote(absolutePath(repo))
    await connections.run((signal) =>
      runGit(['fetch'], { folder: absolutePath(repo), isChange: true, signal }),
    )
  }
  return {
    remoteAdd: asResult((repo, name, url) =>
      git(repo, 'remote', 'add', '--', checkedName(name), checkedName(url)),
    ),
    fetch: asResult(fetch),
    pull: asResult(async (repo) => {
      const folder = absolutePath(repo)
      await fetch(repo) // only this can be stopped: a stopped merge would leave half of its files
      const way = (await hasPullSetting(folder)) ? [] : ['--no-rebase']
      const isOnBranch = await succeeds(['symbolic-ref', '-q', 'HEAD'], folder)
      const upstream = await runGit(['rev-parse', '--symbolic-full-name', '@{upstream}'], { folder }).catch(
        () => '',
      )
      if (isOnBranch && !upstream) throw new Error('远程还没有这个分支，请先推送')
      const fetched = isOnBranch ? ['.', upstream.trimEnd()] : []
      await explainConflicts(repo, () => git(repo, ...noEditor, 'pull', ...way, ...fetched))
    }),
    push: asResult(async (repo) => {
      await checkRemote(absolutePath(repo))
      await connections.run((signal) => push(absolutePath(repo), signal))
    }),
  } satisfies PartOf<'git'>
}

const noEditor = ['-c', 'core.editor=true']

async function checkRemote(folder: string): Promise<void> {
  if (!(await runGit(['remote'], { folder })).trim())
    throw new Error('还没有远程仓库，请先在「远程仓库」里添加一个')
}

const succeeds = (args: string[], folder: string): Promise<boolean> =>
  runGit(args, { folder }).then(
    () => true,
    () => false,
  )

/** Whether the user has configured how to pull. Otherwise, git refuses to combine two histories. */
async function hasPullSetting(folder: string): Promise<boolean> {
  const branch = (await runGit(['branch', '--show-current'], { folder })).trimEnd()
  const settings = ['pull.rebase', 'pull.ff', `branch.${branch}.rebase`]
  const set = settings.map((name) => succeeds(['config', '--get', name], folder))
  return (await Promise.all(set)).includes(true)
}

async function push(folder: string, signal: AbortSignal): Promise<void> {
  try {
    // Creates the branch at the remote if it is new.
    await runGit(['-c', 'push.autoSetupRemote=true', 'push'], { folder, isChange: true, signal })
  } catch (error) {
    if (!signal.aborted && /^\s*! \[/m.test(messageOf(error)) && (await isBehind(folder)))
      throw new Error('远程有这里还没有的提交，请先拉取，再推送', { cause: error })
    throw error
  }
}

/** Whether the remote has commits that the branch doesn't have. */
async function isBehind(folder: string): Promise<boolean> {
  try {
    await runGit(['fetch'], { folder, isChange: true })
    return Number(await runGit(['rev-list', '--count', 'HEAD..@{push}'], { folder })) > 0
  } catch {
    return false
  }
}

/** Runs a command. If it fails because of conflicts, throws an error that names the files. */
async function explainConflicts(repo: string, run: () => Promise<unknown>): Promise<void> {
  try {
    await run()
  } catch (error) {
    const names = await readConflicts(absolutePath(repo)).catch(() => [])
    if (names.length === 0) throw error
    const files =
      names.length > 3 ? `${names.slice(0, 3).join('、')} 等 ${names.length} 个文件` : names.join('、')
    throw new Error(`有冲突（CONFLICT）：${files}。改好后提交，或者放弃`, { cause: error })
  }
}

function cloning(bridge: Bridge, shell: Pick<DesktopShell, 'chooseFolder'>, connections: Connections) {
  return {
    clone: (url) =>
      connections.run(async (signal) => {
        const window = bridge.callingWindow()!
        try {
          return await clone(url, shell, signal, (progress) =>
            bridge.send(window, 'git', 'onCloneProgress', progress),
          )
        } catch (error) {
          return signal.aborted ? { canceled: true } : failure(error)
        }
      }),
  } satisfies PartOf<'git'>
}

async function clone(
  url: string,
  shell: Pick<DesktopShell, 'chooseFolder'>,
  signal: AbortSignal,
  onProgress: (progress: { step: string; percent: number }) => void,
) {
  const address = checkedName(url)
  const parent = await shell.chooseFolder({ title: '选择克隆目标文件夹', canCreate: true })
  if (!parent) return { canceled: true as const }
  const last = address.split(/[/\\:]/).findLast(Boolean) ?? ''
  const name = last.replace(/\.git$/, '') || 'repo'
  const path = pathOfNewEntry(parent, name)
  let output = ''
  const onOutput = (text: string) => {
    output = (output + text).slice(-200)
    const [, step = '', percent] = [...output.matchAll(/([^\r\n:]+):\s+(\d+)%/g)].at(-1) ?? []
    if (percent) onProgress({ step: step.trim(), percent: Number(percent) })
  }
  onProgress({ step: '', percent: 0 })
  const wasThere = existsSync(path)
  try {
    await runGit(['clone', '--quiet', '--progress', '--', address, path], { signal, onOutput })
  } catch (error) {
    if (signal.aborted && !wasThere) await rm(path, { recursive: true, force: true }).catch(() => {}) // if git had no time for it
    throw error
  }
  return { success: true as const, path, name }
}

/**
 * Checks the name of a branch, commit or address. Git would treat a leading "-" as an option, which could run a
 * program.
 */
function checkedName(text: string): string {
  if (!text || text.startsWith('-')) throw new Error(`不能使用这个名称：${text}`)
  return text
}

const asResult =
  <Args extends unknown[]>(action: (...args: Args) => Promise<unknown>) =>
  (...args: Args) =>
    operationResult(() => action(...args))
