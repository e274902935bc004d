import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isMissing } from '../base/files/fileEntry'
import { runProgram, type RunOptions } from '../base/processes/childProcess'
import { inHelperSandbox } from '../base/processes/helperSandbox'
import { isProgram } from '../base/processes/findProgram'
import { proxyAddress } from '../desktop/system/proxy'
import { messageOf } from '../../shared/result'
import { OutputDecoder } from './files/OutputDecoder'
import { mayRunProgramsOf, trustIn } from './trust/trust'
import { settingsWithoutPrograms } from './trust/settingsWithoutPrograms'

/** High enough for a repository with very many changes. */
const MOST_OUTPUT = 100_000_000
const LONGEST_ERROR = 400
const LOCK_PAUSES_MS = [50, 150, 400, 1000]

const environment = {
  GIT_OPTIONAL_LOCKS: '0', // reading the state must not write files, or folder watchers would trigger another read
  GIT_TERMINAL_PROMPT: '0', // there is no terminal that could show a question
}

/**
 * Returns a pathspec that git doesn't treat as a pattern, since a file may be called "[id].ts". The environment
 * variable with this effect would also apply to the project's hooks and break their patterns.
 */
export const literalPath = (path: string) => `:(literal)${path}`

interface GitOptions extends Pick<RunOptions, 'env' | 'input' | 'timeoutMs' | 'signal' | 'onOutput'> {
  folder?: string
  /** The files that the command applies to. */
  paths?: Iterable<string>
  /** Whether the command changes something. Only then may the repository's hooks and filters run. */
  isChange?: boolean
  /**
   * Whether the user hasn't asked for it. Then hooks run in the sandbox, because a command of the agent can have written
   * them.
   */
  isUnasked?: boolean
}

/**
 * Runs git and returns its output; throws git's error message. Retries if another program has locked the index for a
 * moment, which even reading the state can do.
 */
export async function runGit(args: string[], options?: GitOptions): Promise<string> {
  for (const pause of LOCK_PAUSES_MS) {
    try {
      return await runOnce(args, options)
    } catch (error) {
      if (!messageOf(error).includes('index.lock')) throw error
    }
    await wait(pause)
  }
  return runOnce(args, options)
}

async function runOnce(
  args: string[],
  { folder, isChange = false, ...options }: GitOptions = {},
): Promise<string> {
  const proxy = proxyAddress()
  const isTrusted = folder === undefined || (await (isChange ? mayRunProgramsOf(folder) : trustIn(folder)))
  const settings = [...safeSettings, ...(proxy ? [`http.proxy=${proxy}`] : [])]
  return isTrusted
    ? call(args, settings, { folder, ...options })
    : runUntrusted(args, settings, { ...options, folder, isChange })
}

/** Runs git so that neither the repository nor its submodules can make it run programs. */
async function runUntrusted(
  args: string[],
  settings: string[],
  { folder, isChange, ...options }: GitOptions & { folder: string; isChange: boolean },
): Promise<string> {
  const listed = await listSettings(folder)
  const at = args.findIndex((_, index) => args[index] !== '-c' && args[index - 1] !== '-c')
  const name = args[at] ?? ''
  if (/\0core\.worktree(?:\0|$)/.test(listed)) await refuseOtherWorkTree(folder)
  if (isChange) await refuseHooks(name, folder)
  const inSubmodules = isChange ? await listSettingsOfSubmodules(folder) : ''
  const safe = [
    ...settings,
    ...settingsWithoutPrograms(inSubmodules, false), // git only reads the submodules
    ...settingsWithoutPrograms(listed, isChange),
    ...(name === 'push' ? ['protocol.file.allow=never'] : []), // a local repository would run its own hooks
  ]
  const env = { ...(isChange ? {} : { GIT_NO_LAZY_FETCH: '1' }), ...options.env }
  const alone = args.toSpliced(at + 1, 0, ...(withoutSubmodules[name] ?? []))
  return call(alone, safe, { ...options, folder, env }).catch((error: unknown) => {
    if (name !== 'push' || !messageOf(error).includes("'file'")) throw error
    const reason = '推送到这台电脑上的另一个仓库，可能会运行那里的程序'
    throw new Error(`${reason}。${wayToTrust}`, { cause: error })
  })
}

const wayToTrust = '请先在“问题”面板里信任这个文件夹'

/** Options that keep git out of submodules, whose own settings can name programs. */
const withoutSubmodules: Record<string, string[]> = {
  status: ['--ignore-submodules=dirty'],
  diff: ['--ignore-submodules=dirty'],
  fetch: ['--no-recurse-submodules'],
  pull: ['--no-recurse-submodules'],
  push: ['--recurse-submodules=no'],
}

/** Returns the scope and name of each setting, each followed by a NUL. */
const listSettings = (folder: string): Promise<string> =>
  call(['config', '--list', '--show-scope', '--name-only', '-z'], safeSettings, { folder })

/** Lists the settings of all submodules, because a change reads their state, too. */
async function listSettingsOfSubmodules(folder: string): Promise<string> {
  const files = await call(['ls-files', '--stage', '-z', ':/'], safeSettings, { folder }).catch(() => '')
  const submodules = Array.from(files.matchAll(/(?:^|\0)160000 [^\t]*\t([^\0]+)/g), ([, path = '']) =>
    resolve(folder, path),
  ).filter((path) => existsSync(join(path, '.git')))
  const listed = submodules.map(async (path) => [
    await listSettings(path),
    await listSettingsOfSubmodules(path),
  ])
  return (await Promise.all(listed)).flat().join('')
}

/** Returns the settings with which git only looks at a repository, without running a program that it names. */
export async function settingsForLooks(folder: string): Promise<string[]> {
  const listed = await listSettings(folder).catch(() => '') // it isn't a repository
  const shown = Array.from(
    listed.matchAll(/(?:local|worktree)\0(diff\.(?:external|[^\0]+\.(?:textconv|command)))(?=\0)/g),
  )
  const differences = shown.map(
    ([, name = '']) => `${name}=${name.endsWith('textconv') ? 'cat' : plainDifference}`,
  )
  const submodules = await submodulesIn(folder).catch(() => [])
  // Submodules have settings of their own.
  const alone = ['diff.ignoreSubmodules=dirty', ...submodules.map((name) => `${name}.ignore=dirty`)]
  return [...safeSettings, ...settingsWithoutPrograms(listed, false), ...differences, ...alone]
}

async function submodulesIn(folder: string): Promise<string[]> {
  const top = (await call(['rev-parse', '--show-toplevel'], safeSettings, { folder })).trimEnd()
  const names = ['--name-only', '-z', '--get-regexp', String.raw`^submodule\..*\.path$`]
  const listed = await call(['config', '--file', join(top, '.gitmodules'), ...names], safeSettings, {
    folder,
  })
  return listed.split('\0').flatMap((name) => (name ? name.replace(/\.path$/, '') : []))
}

/** Git calls it with the path, and three words for each version, of which the first is its file. */
const plainDifference = 'f() { diff -u "$2" "$5"; true; }; f'

/**
 * Throws if the repository's settings place its files elsewhere, such as in the home folder: a change would overwrite
 * files there.
 */
async function refuseOtherWorkTree(folder: string): Promise<void> {
  const top = (await call(['rev-parse', '--show-toplevel'], safeSettings, { folder })).trimEnd()
  if (!existsSync(join(top, '.git'))) throw new Error(`这个仓库要改动别处的文件夹：${top}`)
}

/** Hooks that can stop or extend a commit or push. */
const hooks: Record<string, string[]> = {
  commit: ['pre-commit', 'prepare-commit-msg', 'commit-msg'],
  push: ['pre-push'],
}

/**
 * Throws if the command would need hooks, which an untrusted repository may not run. Without them, it could do only
 * half.
 */
async function refuseHooks(name: string, folder: string): Promise<void> {
  if (!hooks[name]) return
  const place = (await call(['rev-parse', '--git-path', 'hooks'], safeSettings, { folder })).trimEnd()
  const hook = hooks[name].find((hook) => isProgram(resolve(folder, place, hook)))
  if (hook) throw new Error(`这个仓库带有自己的程序（${hook}）。${wayToTrust}`)
}

/**
 * The first setting could name a program to run; the second prevents ordinary project files from acting as a
 * repository.
 */
const safeSettings = ['core.fsmonitor=false', 'safe.bareRepository=explicit']

async function call(
  args: string[],
  settings: string[],
  { folder, paths, env, isUnasked, ...options }: Omit<GitOptions, 'isChange'>,
): Promise<string> {
  const place = folder === undefined ? [] : ['-C', folder]
  const files = paths ? ['--', ...Array.from(paths, literalPath)] : []
  const command = [...place, ...settings.flatMap((setting) => ['-c', setting]), ...args, ...files]
  const plain = { program: 'git', args: command, env: { ...environment, ...env } }
  const start = isUnasked && folder !== undefined ? await inHelperSandbox(plain, folder) : plain
  const run = runProgram(start.program, start.args, {
    maxOutput: MOST_OUTPUT,
    newDecoder: () => new OutputDecoder(),
    ...options,
    env: start.env,
  })
  const { exitCode, ended, stdout, stderr } = await run.catch((error: unknown) => {
    throw isMissing(error) ? new Error('没有找到 git，请先安装它') : error
  })
  if (exitCode === 0) return stdout
  const message = ended === 'exit' ? withoutHints(stderr) || withoutHints(stdout) : endings[ended]
  throw new Error(message || `git 失败（${exitCode}）`)
}

const endings: Record<string, string> = { timeout: 'git 超时', output: 'git 的输出过长', abort: '已取消' }

/** Removes hints for command-line users, and all progress reports except the last. */
const withoutHints = (text: string): string =>
  text
    .replace(/[^\n]*\r(?!\n)/g, '')
    .replace(/^(?:hint:.*|\s*)\n/gm, '')
    .trim()
    .slice(0, LONGEST_ERROR)
