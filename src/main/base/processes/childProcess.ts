import { spawn, type ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'
import type { Readable } from 'node:stream'
import { StringDecoder } from 'node:string_decoder'
import { endAfterKill } from './endAfterKill'
import { environmentFor } from './environmentFor'
import { killProcessTree, killProcessTreesNow } from './processTree'
import { recordEnded, recordRunning } from './runningNotes'
import { extendSearchPath } from './searchPath'
import { windowsCommand } from './windowsCommand'
import { longestTimer } from './withTimeout'
import { WorkClock } from './WorkClock'

interface StartOptions {
  cwd?: string
  /** Added to the program's own environment; undefined removes a variable. */
  env?: Record<string, string | undefined>
  /** Whether the user or the agent runs it, so that it may receive the user's keys. */
  isCommand?: boolean
  /** Standard input, output and error output; pipes by default. */
  stdio?: 'pipe' | 'ignore' | 'inherit' | ('pipe' | 'ignore' | 'inherit' | number)[]
  /** Whether it continues after this program has exited, as for an opened document. */
  outlivesProgram?: boolean
  /** On Windows, passes the arguments unchanged to a program with its own quoting rules. */
  verbatim?: boolean
}

type Decoder = Pick<StringDecoder, 'write' | 'end'>

export interface RunOptions extends Pick<StartOptions, 'cwd' | 'env' | 'isCommand' | 'verbatim'> {
  /** Written to standard input, which is empty by default. */
  input?: string | Uint8Array
  /** Keeps standard input open, so that a program that reads it waits instead of reaching its end. */
  keepsInputOpen?: boolean
  timeoutMs?: number
  /** Measures that time. The caller can pause it. */
  clock?: WorkClock
  /** The maximum size of output and of error output in bytes. A program that exceeds it is ended. */
  maxOutput?: number
  /** Returns a new decoder for the output or error output, which is UTF-8 by default. */
  newDecoder?: () => Decoder
  signal?: AbortSignal
  onOutput?: (text: string, from: 'stdout' | 'stderr') => void
  /** Resolves when the caller no longer needs to wait. The program continues, but its further output is dropped. */
  untilLeft?: (pid: number) => Promise<unknown>
}

export interface RunResult {
  /** -1 if a signal ended the program. */
  exitCode: number
  stdout: string
  stderr: string
  /** Why it ended: by itself, time limit, abort signal or too much output. "left" means that it still runs. */
  ended: 'exit' | 'timeout' | 'abort' | 'output' | 'left'
  /** Also the id of its process group, in which other processes may still run. */
  pid?: number
}

const running = new Set<number>()
/** Files may have longer paths on Windows, but not the folder that a program is started in. */
const longestWindowsFolder = 258

/**
 * Starts a program without a shell, in its own process group. The caller must end it with `killProcessTree`. If the
 * program can't be started, the child emits an "error" event.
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
    windowsHide: !options.outlivesProgram, // it also hides windows
    windowsVerbatimArguments: command.verbatim,
  })
  if (options.outlivesProgram) child.unref()
  else endWithThisProgram(child)
  return child
}

/** Runs a program until it ends. Rejects only if it can't be started (ENOENT if it doesn't exist). */
export async function runProgram(
  program: string,
  args: readonly string[],
  options: RunOptions = {},
): Promise<RunResult> {
  if (options.signal?.aborted) return { exitCode: -1, stdout: '', stderr: '', ended: 'abort' }
  if (options.cwd !== undefined && !existsSync(options.cwd)) throw new Error(`工作目录不存在: ${options.cwd}`)
  // Otherwise the error would say that the program doesn't exist.
  if (process.platform === 'win32' && (options.cwd?.length ?? 0) > longestWindowsFolder)
    throw new Error(`这个文件夹的路径太长，Windows 不能在里面运行程序：${options.cwd}`)

  const staysOpen = options.keepsInputOpen && options.input === undefined
  const stdin = options.input === undefined && !staysOpen ? 'ignore' : 'pipe'
  const child = startProgram(program, args, { ...options, stdio: [stdin, 'pipe', 'pipe'] })
  const end = watchEnd(child)
  const stop = (reason: RunResult['ended']) => end.stop(reason)
  const collect = (from: 'stdout' | 'stderr') =>
    collectText(child[from], options.maxOutput ?? 10_000_000, {
      decoder: options.newDecoder?.() ?? new StringDecoder(),
      onText: (text) => options.onOutput?.(text, from),
      onFull: () => stop('output'),
    })
  const output = { stdout: collect('stdout'), stderr: collect('stderr') }
  child.stdin?.on('error', () => {}) // it ended without reading all of its input
  if (!staysOpen) child.stdin?.end(options.input)

  const limit = Math.min(options.timeoutMs ?? 0, longestTimer)
  const { clock = new WorkClock() } = options
  const endLimit = limit ? clock.limit(limit, () => stop('timeout')) : undefined
  const abort = () => stop('abort')
  options.signal?.addEventListener('abort', abort)
  if (child.pid !== undefined) void options.untilLeft?.(child.pid).then(end.leave, () => {})
  try {
    const ended = await end.reached
    const { exitCode, pid } = child
    return { exitCode: exitCode ?? -1, stdout: output.stdout(), stderr: output.stderr(), ended, pid }
  } finally {
    endLimit?.()
    options.signal?.removeEventListener('abort', abort)
  }
}

/** Calls `finish` when a program has ended and its output is complete. May call it twice. */
export function whenEnded(child: ChildProcess, finish: () => void): void {
  child.once('close', finish)
  // Background processes may keep the output open forever.
  child.once('exit', () => setTimeout(finish, 1000).unref())
}

/** `reached` resolves when the program has ended and its output is complete, or when it was stopped. */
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
  on: { decoder: Decoder; onText: (text: string) => void; onFull: () => void },
): () => string {
  const parts: string[] = []
  let room = limit
  const add = (text: string) => {
    if (room < 0 || !text) return
    const size = Buffer.byteLength(text)
    const kept = size <= room ? text : Buffer.from(text).subarray(0, room).toString()
    room -= size
    parts.push(kept)
    on.onText(kept)
    if (room < 0) on.onFull()
  }
  stream?.on('data', (bytes: Buffer) => add(on.decoder.write(bytes)))
  return () => {
    add(on.decoder.end())
    room = -1 // the caller has read the output, so ignore the rest
    return parts.join('')
  }
}

function childEnvironment({ isCommand, env: changes }: StartOptions): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = { ...environmentFor(isCommand ? 'command' : 'helper'), ...changes }
  // On Windows the variable may be called "Path", and only one of two spellings would be used.
  const name = Object.keys(env).findLast((key) => key.toUpperCase() === 'PATH') ?? 'PATH'
  const path = extendSearchPath(env[name])
  delete env[name]
  env.PATH = path
  for (const [key, value] of Object.entries(env)) if (value === undefined) delete env[key]
  return env
}

/** Ends a child when this program exits. If this program is killed, a helper shell or the next start ends it. */
function endWithThisProgram(child: ChildProcess): void {
  const { pid } = child
  if (pid === undefined) return
  if (running.size === 0) process.once('exit', endRunning)
  running.add(pid)
  recordRunning(pid)
  endAfterKill(running)
  child.once('exit', () => {
    running.delete(pid)
    endAfterKill(running)
    recordEnded(pid)
    if (running.size === 0) process.off('exit', endRunning)
  })
}

function endRunning(): void {
  killProcessTreesNow([...running])
}
