import { spawn, type ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'
import type { Readable } from 'node:stream'
import { endAfterKill } from './endAfterKill'
import { environmentFor } from './environmentFor'
import { killProcessTree, killProcessTreesNow } from './processTree'
import { noteEnded, noteRunning } from './runningNotes'
import { extendSearchPath } from './searchPath'
import { windowsCommand } from './windowsCommand'

interface StartOptions {
  cwd?: string
  /** Laid over the program's own environment; undefined takes a variable away. */
  env?: Record<string, string | undefined>
  /** The user or the agent runs it, and it may need the user's keys. */
  isCommand?: boolean
  /** Standard input, output and errors; pipes when left out. */
  stdio?: 'pipe' | 'ignore' | 'inherit' | ('pipe' | 'ignore' | 'inherit' | number)[]
  /** For what the user goes on using after this program has ended, such as an opened document. */
  outlivesProgram?: boolean
  /** On Windows the arguments are handed on as they are, for programs with quoting rules of their own. */
  verbatim?: boolean
}

export interface RunOptions extends Pick<StartOptions, 'cwd' | 'env' | 'isCommand' | 'verbatim'> {
  /** Written to standard input, which is empty without it. */
  input?: string | Uint8Array
  /** Without input, a program that reads some waits, in place of finding the end of it. */
  keepsInputOpen?: boolean
  timeoutMs?: number
  /** Bytes kept of the output and of the errors each; one more ends the program. */
  maxOutput?: number
  signal?: AbortSignal
  onOutput?: (text: string, from: 'stdout' | 'stderr') => void
  /** Settles when nobody needs to wait any longer. The program goes on; what it prints is dropped. */
  untilLeft?: (pid: number) => Promise<unknown>
}

export interface RunResult {
  /** -1 when a signal ended the program. */
  exitCode: number
  stdout: string
  stderr: string
  /** What ended it: itself, the time limit, the abort signal or too much output. "left": it still runs. */
  ended: 'exit' | 'timeout' | 'abort' | 'output' | 'left'
  /** Also the id of its process group, in which something may still run. */
  pid?: number
}

const running = new Set<number>()
/** A longer one would fire at once. */
const longestTimer = 2 ** 31 - 1

/**
 * Starts a program without a shell, in a process group of its own. The caller owns it and ends it with
 * `killProcessTree`. A program that can't be started shows as an "error" event.
 */
export function startProgram(
  program: string,
  args: readonly string[],
  options: StartOptions = {},
): ChildProcess {
  const env = childEnvironment(options)
  const command = options.verbatim
    ? { program, args, verbatim: true }
    : windowsCommand(program, args, options.cwd, env)
  const child = spawn(command.program, command.args, {
    cwd: options.cwd,
    env,
    stdio: options.stdio ?? 'pipe',
    detached: options.outlivesProgram === true || process.platform !== 'win32',
    windowsHide: true,
    windowsVerbatimArguments: command.verbatim,
  })
  if (options.outlivesProgram) child.unref()
  else endWithThisProgram(child)
  return child
}

/** Runs a program to its end. Rejects only when it can't be started (ENOENT: it is missing). */
export async function runProgram(
  program: string,
  args: readonly string[],
  options: RunOptions = {},
): Promise<RunResult> {
  if (options.signal?.aborted) return { exitCode: -1, stdout: '', stderr: '', ended: 'abort' }
  if (options.cwd !== undefined && !existsSync(options.cwd)) throw new Error(`工作目录不存在: ${options.cwd}`)

  const staysOpen = options.keepsInputOpen && options.input === undefined
  const stdin = options.input === undefined && !staysOpen ? 'ignore' : 'pipe'
  const child = startProgram(program, args, { ...options, stdio: [stdin, 'pipe', 'pipe'] })
  const end = watchEnd(child)
  const stop = (reason: RunResult['ended']) => end.stop(reason)
  const collect = (from: 'stdout' | 'stderr') =>
    collectText(child[from], options.maxOutput ?? 10_000_000, {
      onText: (text) => options.onOutput?.(text, from),
      onFull: () => stop('output'),
    })
  const output = { stdout: collect('stdout'), stderr: collect('stderr') }
  child.stdin?.on('error', () => {}) // it ended without reading all of its input
  if (!staysOpen) child.stdin?.end(options.input)

  const limit = Math.min(options.timeoutMs ?? 0, longestTimer)
  const timer = limit ? setTimeout(stop, limit, 'timeout') : undefined
  const abort = () => stop('abort')
  options.signal?.addEventListener('abort', abort)
  if (child.pid !== undefined) void options.untilLeft?.(child.pid).then(end.leave, () => {})
  try {
    const ended = await end.reached
    const { exitCode, pid } = child
    return { exitCode: exitCode ?? -1, stdout: output.stdout(), stderr: output.stderr(), ended, pid }
  } finally {
    clearTimeout(timer)
    options.signal?.removeEventListener('abort', abort)
  }
}

/** Calls back when a program has ended and its output is complete; perhaps a second time. */
export function whenEnded(child: ChildProcess, finish: () => void): void {
  child.once('close', finish)
  // What it left running in the background may hold its output open for ever.
  child.once('exit', () => setTimeout(finish, 1000).unref())
}

/** Settles when the program has ended and its output is complete, or when it has been stopped. */
function watchEnd(child: ChildProcess) {
  let stoppedBy: RunResult['ended'] | undefined
  let finish = () => {}
  const reached = new Promise<RunResult['ended']>((resolve, reject) => {
    finish = () => resolve(stoppedBy ?? 'exit')
    child.once('error', reject)
    whenEnded(child, finish)
  })
  const hasEnded = () => Boolean(stoppedBy) || child.exitCode !== null || child.signalCode !== null
  return {
    reached,
    stop(reason: RunResult['ended']) {
      if (hasEnded()) return
      stoppedBy = reason
      void killProcessTree(child.pid).then(finish)
    },
    leave() {
      if (hasEnded()) return
      stoppedBy = 'left'
      finish()
    },
  }
}

function collectText(
  stream: Readable | null,
  limit: number,
  on: { onText: (text: string) => void; onFull: () => void },
): () => string {
  const parts: string[] = []
  let room = limit
  stream?.setEncoding('utf8').on('data', (text: string) => {
    if (room < 0) return
    const size = Buffer.byteLength(text)
    const kept = size <= room ? text : Buffer.from(text).subarray(0, room).toString()
    room -= size
    parts.push(kept)
    on.onText(kept)
    if (room < 0) on.onFull()
  })
  return () => {
    room = -1 // whoever reads it waits for no more
    return parts.join('')
  }
}

function childEnvironment({ isCommand, env: changes }: StartOptions): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = { ...environmentFor(isCommand ? 'command' : 'helper'), ...changes }
  // On Windows the variable may be called "Path", and only one of the two would count.
  const name = Object.keys(env).findLast((key) => key.toUpperCase() === 'PATH') ?? 'PATH'
  const path = extendSearchPath(env[name])
  delete env[name]
  env.PATH = path
  for (const [key, value] of Object.entries(env)) if (value === undefined) delete env[key]
  return env
}

/** Nothing that it owns is left behind: what a forced end of this program leaves running, the next one ends. */
function endWithThisProgram(child: ChildProcess): void {
  const { pid } = child
  if (pid === undefined) return
  if (running.size === 0) process.once('exit', endRunning)
  running.add(pid)
  noteRunning(pid)
  endAfterKill(running)
  child.once('exit', () => {
    running.delete(pid)
    endAfterKill(running)
    noteEnded(pid)
    if (running.size === 0) process.off('exit', endRunning)
  })
}

function endRunning(): void {
  killProcessTreesNow([...running])
}
