import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isAbsent } from '../base/files/fileEntry'
import { runProgram, type RunOptions } from '../base/processes/childProcess'
import { isProgram } from '../base/processes/findProgram'
import { proxyAddress } from '../desktop/system/proxy'
import { messageOf } from '../../shared/result'
import { mayRunProgramsOf, trustIn } from './trust/trust'
import { withoutPrograms } from './trust/withoutPrograms'

/** A repository may have very many changes. */
const MOST_OUTPUT = 100_000_000
const LONGEST_ERROR = 400
const LOCK_PAUSES_MS = [50, 150, 400, 1000]

const environment = {
  GIT_OPTIONAL_LOCKS: '0', // looking changes nothing, or whoever watches the folder would look again
  GIT_TERMINAL_PROMPT: '0', // nobody would see the question
}

/**
 * A path as git is to read it, letter by letter: a file may be called "[id].ts". The variable that says so for a whole
 * call would reach the project's hooks, whose own patterns then match nothing.
 */
export const literalPath = (path: string) => `:(literal)${path}`

interface GitOptions extends Pick<RunOptions, 'env' | 'input' | 'timeoutMs' | 'signal' | 'onOutput'> {
  folder?: string
  /** The files that the command is about. */
  paths?: Iterable<string>
  /** The user or the agent changes something: the repository's hooks and filters belong to that. */
  isChange?: boolean
}

/**
 * Runs git and answers what it prints. Throws what it says of a failure. Another program that so much as looks at the
 * files may hold git's index for a moment: that is waited for.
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
  const settings = [...ownSettings, ...(proxy ? [`http.proxy=${proxy}`] : [])]
  if (isTrusted) return call(args, settings, { folder, ...options })
  const listed = await call(['config', '--list', '--show-scope', '--name-only', '-z'], ownSettings, {
    folder,
  })
  const at = args.findIndex((_, index) => args[index] !== '-c' && args[index - 1] !== '-c')
  const name = args[at] ?? ''
  if (/\0core\.worktree(?:\0|$)/.test(listed)) await refuseElsewhere(folder)
  if (isChange) await refuseHooks(name, folder)
  // Looking into a submodule would run what its own settings name.
  const isRecursive = name === 'status' || name === 'diff'
  const quiet = isRecursive ? args.toSpliced(at + 1, 0, '--ignore-submodules=dirty') : args
  return call(quiet, [...settings, ...withoutPrograms(listed, isChange)], { folder, ...options })
}

/** A repository may say that its files lie elsewhere, such as in the user's home folder: a change would replace them. */
async function refuseElsewhere(folder: string): Promise<void> {
  const top = (await call(['rev-parse', '--show-toplevel'], ownSettings, { folder })).trimEnd()
  if (!existsSync(join(top, '.git'))) throw new Error(`这个仓库要改动别处的文件夹：${top}`)
}

/** What a commit must pass, or what a push sends along. */
const hooks: Record<string, string[]> = {
  commit: ['pre-commit', 'prepare-commit-msg', 'commit-msg'],
  push: ['pre-push'],
}

/** Hooks don't run without trust, and leaving them out could send off half of a change. */
async function refuseHooks(name: string, folder: string): Promise<void> {
  if (!hooks[name]) return
  const place = (await call(['rev-parse', '--git-path', 'hooks'], ownSettings, { folder })).trimEnd()
  const hook = hooks[name].find((hook) => isProgram(resolve(folder, place, hook)))
  if (hook) throw new Error(`这个仓库带有自己的程序（${hook}）。请先在“问题”面板里信任这个文件夹`)
}

/** A repository's settings may name a program in the first; files of a project may look like a repository. */
const ownSettings = ['core.fsmonitor=false', 'safe.bareRepository=explicit']

async function call(
  args: string[],
  settings: string[],
  { folder, paths, env, ...options }: Omit<GitOptions, 'isChange'>,
): Promise<string> {
  const place = folder === undefined ? [] : ['-C', folder]
  const files = paths ? ['--', ...Array.from(paths, literalPath)] : []
  const command = [...place, ...settings.flatMap((setting) => ['-c', setting]), ...args, ...files]
  const run = runProgram('git', command, {
    maxOutput: MOST_OUTPUT,
    ...options,
    env: { ...environment, ...env },
  })
  const { exitCode, ended, stdout, stderr } = await run.catch((error: unknown) => {
    throw isAbsent(error) ? new Error('没有找到 git，请先安装它') : error
  })
  if (exitCode === 0) return stdout
  const said = ended === 'exit' ? withoutHints(stderr) || withoutHints(stdout) : endings[ended]
  throw new Error(said || `git 失败（${exitCode}）`)
}

const endings: Record<string, string> = { timeout: 'git 超时', output: 'git 的输出过长', abort: '已取消' }

/** Hints tell how to go on at a command line; each report of progress is written over the last. */
const withoutHints = (text: string): string =>
  text
    .replace(/[^\n]*\r(?!\n)/g, '')
    .replace(/^(?:hint:.*|\s*)\n/gm, '')
    .trim()
    .slice(0, LONGEST_ERROR)
