import type { ChildProcess } from 'node:child_process'
import { join, relative } from 'node:path'
import type {
  DebugCallFrame,
  DebugOutputEvent,
  DebugState,
  LaunchConfig,
  PauseData,
} from '../../../shared/hostApi/debug'
import { isMissing } from '../../base/files/fileEntry'
import { isNamedInside, realPathOf } from '../../base/files/paths'
import { startProgram, whenEnded } from '../../base/processes/childProcess'
import { killProcessTree } from '../../base/processes/processTree'
import { TIMED_OUT, withTimeout } from '../../base/processes/withTimeout'
import { messageOf } from '../../../shared/result'
import { FlowControl } from '../FlowControl'
import { DapClient } from './DapClient'
import { freeInspectPort, portTaken } from './inspectPort'
import type { LaunchCommand } from './launchCommand'

interface Listeners {
  onState(state: DebugState): void
  onOutput(text: string, type: DebugOutputEvent['type']): void
  onBound(filePath: string, line: number): void
}

const inspectorMs = 15_000
/** Messages of the inspector in the program's error output. */
const inspectorLines =
  /^(?:Debugger (?:listening on .*|attached\.|ending on .*)|For help, see: https:\/\/nodejs\.org\/.*|Waiting for the debugger to disconnect\.\.\.)\r?\n/gm

/** A running program, with or without a debugger. */
export class DebugSession {
  client?: DapClient
  pause?: PauseData
  pid = 0
  private child?: ChildProcess
  private flow?: FlowControl
  private hasEnded?: Promise<void>
  private isStopped = false
  private readonly realFolder: string

  constructor(
    private readonly folder: string,
    readonly config: LaunchConfig,
    private readonly listeners: Listeners,
  ) {
    this.realFolder = realPathOf(folder)
  }

  /** Starts the program. Rejects if that fails, or if it can't be debugged because the port is in use. */
  async start(build: (config: LaunchConfig) => LaunchCommand): Promise<void> {
    const { config } = this
    if (config.inspect) config.inspectPort = await freeInspectPort(config)
    const child = await this.run(build(config))
    if (config.inspect) await this.attach(child, build)
    this.printSystem(`[调试] 启动配置 "${config.name || '未命名配置'}" (进程 PID: ${this.pid})\n`)
    if (!this.isRunning()) throw new Error('程序已经退出')
    this.sendState()
  }

  isRunning = () => this.child !== undefined

  async stop(): Promise<void> {
    const { child, hasEnded } = this
    if (!child) return
    this.isStopped = true
    // Keep the debugger connected until the end, because a paused program continues when it disconnects.
    await killProcessTree(child.pid)
    await hasEnded
  }

  /** Called when the page has drawn this many characters of the output. */
  drawn(length: number): void {
    this.flow?.drawn(length)
  }

  private async run({ program, args }: LaunchCommand): Promise<ChildProcess> {
    const { cwd, env } = this.config
    const child = startProgram(program, args, { cwd: cwd || this.folder, env, isCommand: true })
    await new Promise((resolve, reject) => child.once('spawn', resolve).once('error', reject)).catch(
      (error) => {
        throw isMissing(error) ? new Error(`找不到程序：${program}`) : error
      },
    )
    this.child = child
    this.pid = child.pid ?? 0
    this.forwardOutput(child)
    child.stdin?.on('error', () => {}) // the program may end without reading its input
    this.hasEnded = new Promise((resolve) => whenEnded(child, () => resolve(this.end(child))))
    return child
  }

  private forwardOutput(child: ChildProcess): void {
    const both = (act: 'pause' | 'resume') => () =>
      [child.stdout, child.stderr].map((stream) => stream?.[act]())
    const resume = both('resume')
    this.flow = new FlowControl({ pause: both('pause'), resume })
    child.once('exit', () => {
      this.flow = undefined // no flow control for the remaining output
      resume()
    })
    const forward = (type: 'stdout' | 'stderr') =>
      child[type]?.setEncoding('utf8').on('data', (text: string) => {
        if (this.child !== child) return // ignore background processes that are still running after a restart
        const own = this.config.inspect && type === 'stderr' ? text.replace(inspectorLines, '') : text
        if (own) this.print(own, type)
      })
    forward('stdout')
    forward('stderr')
  }

  private async attach(child: ChildProcess, build: (config: LaunchConfig) => LaunchCommand): Promise<void> {
    const port = this.config.inspectPort
    this.printSystem(port ? `[调试] 等待 V8 Inspector 端口 ${port}...\n` : '[调试] 等待 V8 Inspector...\n')
    const address = await withTimeout(inspectorAddress(child), inspectorMs)
    if (address === 'taken') {
      await this.stop()
      throw portTaken(port)
    }
    if (!address) return // the program has ended, and its output shows why
    try {
      if (address === TIMED_OUT) throw new Error(`端口 ${port} 连接超时`)
      this.client = await DapClient.connect(address, this.folder, this.clientListeners())
      await this.client.enableDebugger()
      this.printSystem('[调试] DAP 客户端已连接\n')
    } catch (error) {
      if (!this.isRunning()) return
      this.print(`[调试] DAP 连接失败: ${messageOf(error)}，以无调试模式运行\n`, 'stderr')
      await this.restartWithoutDebugger(child, build)
    }
  }

  /** Starts the program again without a debugger, because it would wait for one forever. */
  private async restartWithoutDebugger(
    child: ChildProcess,
    build: (config: LaunchConfig) => LaunchCommand,
  ): Promise<void> {
    this.client = undefined
    this.child = undefined // so that its end doesn't end the session
    await killProcessTree(child.pid)
    await this.run(build({ ...this.config, inspect: false }))
  }

  private clientListeners() {
    return {
      onPaused: ({ reason, callFrames }: PauseData) => {
        this.pause = { reason, callFrames: callFrames.map((frame) => this.withOpenedPath(frame)) }
        if (callFrames.length === 0) this.printSystem('[调试] 已暂停：程序空闲，正在等待计时器、网络等事件\n')
        this.sendState()
      },
      onResumed: () => {
        this.pause = undefined
        this.sendState()
      },
      onBound: this.listeners.onBound,
      onException: (text: string) => this.print(`\n[异常] ${text}\n`, 'stderr'),
    }
  }

  private sendState(): void {
    if (this.isRunning())
      this.listeners.onState(this.pause ? { state: 'paused', ...this.pause } : { state: 'running' })
  }

  /** Replaces the real path of a file by the path in the opened folder, which may be a link. */
  private withOpenedPath(frame: DebugCallFrame): DebugCallFrame {
    const { path } = frame.source
    if (this.realFolder === this.folder || !isNamedInside(this.realFolder, path)) return frame
    return { ...frame, source: { ...frame.source, path: join(this.folder, relative(this.realFolder, path)) } }
  }

  private end(child: ChildProcess): void {
    if (this.child !== child) return
    this.child = undefined
    this.client?.disconnect()
    this.client = undefined
    this.pause = undefined
    const exitCode = child.exitCode ?? -1
    this.printSystem(this.isStopped ? '\n[调试] 用户终止了调试会话\n' : `\n进程已退出，退出码: ${exitCode}\n`)
    this.listeners.onState({ state: 'stopped', exitCode })
  }

  private printSystem(text: string): void {
    this.print(text, 'system')
  }

  private print(text: string, type: DebugOutputEvent['type']): void {
    this.listeners.onOutput(text, type)
    this.flow?.sent(text.length)
  }
}

/** Returns the inspector's address from the program's output; undefined if the program ends before printing it. */
function inspectorAddress(child: ChildProcess): Promise<string | 'taken' | undefined> {
  let head = ''
  return new Promise((resolve) => {
    const read = (text: string) => {
      head += text
      const [, address] = /Debugger listening on (ws:\/\/\S+)\s/.exec(head) ?? []
      if (address) settle(address)
      else if (/Starting inspector on .* failed: address already in use/.test(head)) settle('taken')
    }
    const settle = (found?: string) => {
      child.stderr?.off('data', read)
      resolve(found)
    }
    child.stderr?.on('data', read)
    child.once('exit', () => settle())
  })
}
