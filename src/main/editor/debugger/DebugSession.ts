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
/** What the inspector says of itself among the program's errors. */
const inspectorLines =
  /^(?:Debugger (?:listening on .*|attached\.|ending on .*)|For help, see: https:\/\/nodejs\.org\/.*|Waiting for the debugger to disconnect\.\.\.)\r?\n/gm

/** One run of a program, debugged if it is to be. */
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

  /** Rejects when it can't be started, or not debugged because its port is taken. */
  async start(build: (config: LaunchConfig) => LaunchCommand): Promise<void> {
    const { config } = this
    if (config.inspect) config.inspectPort = await freeInspectPort(config)
    const child = await this.run(build(config))
    if (config.inspect) await this.attach(child, build)
    this.say(`[调试] 启动配置 "${config.name || '未命名配置'}" (进程 PID: ${this.pid})\n`)
    if (!this.isRunning()) throw new Error('程序已经退出')
    this.tellState()
  }

  isRunning = () => this.child !== undefined

  async stop(): Promise<void> {
    const { child, hasEnded } = this
    if (!child) return
    this.isStopped = true
    // The debugger stays connected until then: a paused program runs on as soon as it leaves.
    await killProcessTree(child.pid)
    await hasEnded
  }

  /** The page has taken so many characters of what was told. */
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
    child.stdin?.on('error', () => {}) // it may end without reading
    this.hasEnded = new Promise((resolve) => whenEnded(child, () => resolve(this.end(child))))
    return child
  }

  private forwardOutput(child: ChildProcess): void {
    const both = (act: 'pause' | 'resume') => () =>
      [child.stdout, child.stderr].map((stream) => stream?.[act]())
    const resume = both('resume')
    this.flow = new FlowControl({ pause: both('pause'), resume })
    child.once('exit', () => {
      this.flow = undefined // the rest is short
      resume()
    })
    const forward = (type: 'stdout' | 'stderr') =>
      child[type]?.setEncoding('utf8').on('data', (text: string) => {
        if (this.child !== child) return // what it left running belongs to no session
        const own = this.config.inspect && type === 'stderr' ? text.replace(inspectorLines, '') : text
        if (own) this.tell(own, type)
      })
    forward('stdout')
    forward('stderr')
  }

  private async attach(child: ChildProcess, build: (config: LaunchConfig) => LaunchCommand): Promise<void> {
    const port = this.config.inspectPort
    this.say(port ? `[调试] 等待 V8 Inspector 端口 ${port}...\n` : '[调试] 等待 V8 Inspector...\n')
    const address = await withTimeout(inspectorAddress(child), inspectorMs)
    if (address === 'taken') {
      await this.stop()
      throw portTaken(port)
    }
    if (!address) return // it has ended, as its output tells
    try {
      if (address === TIMED_OUT) throw new Error(`端口 ${port} 连接超时`)
      this.client = await DapClient.connect(address, this.folder, this.clientListeners())
      await this.client.enableDebugger()
      this.say('[调试] DAP 客户端已连接\n')
    } catch (error) {
      if (!this.isRunning()) return
      this.tell(`[调试] DAP 连接失败: ${messageOf(error)}，以无调试模式运行\n`, 'stderr')
      await this.startAnew(child, build)
    }
  }

  /** It waits for a debugger, which doesn't come. */
  private async startAnew(
    child: ChildProcess,
    build: (config: LaunchConfig) => LaunchCommand,
  ): Promise<void> {
    this.client = undefined
    this.child = undefined // its end is not the session's
    await killProcessTree(child.pid)
    await this.run(build({ ...this.config, inspect: false }))
  }

  private clientListeners() {
    return {
      onPaused: ({ reason, callFrames }: PauseData) => {
        this.pause = { reason, callFrames: callFrames.map((frame) => this.asOpened(frame)) }
        if (callFrames.length === 0) this.say('[调试] 已暂停：程序空闲，正在等待计时器、网络等事件\n')
        this.tellState()
      },
      onResumed: () => {
        this.pause = undefined
        this.tellState()
      },
      onBound: this.listeners.onBound,
      onException: (text: string) => this.tell(`\n[异常] ${text}\n`, 'stderr'),
    }
  }

  private tellState(): void {
    if (this.isRunning())
      this.listeners.onState(this.pause ? { state: 'paused', ...this.pause } : { state: 'running' })
  }

  /** The program knows its files by where links lead, the user by the folder that was opened. */
  private asOpened(frame: DebugCallFrame): DebugCallFrame {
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
    this.say(this.isStopped ? '\n[调试] 用户终止了调试会话\n' : `\n进程已退出，退出码: ${exitCode}\n`)
    this.listeners.onState({ state: 'stopped', exitCode })
  }

  private say(text: string): void {
    this.tell(text, 'system')
  }

  private tell(text: string, type: DebugOutputEvent['type']): void {
    this.listeners.onOutput(text, type)
    this.flow?.sent(text.length)
  }
}

/** As the program itself tells it: whoever else listens on the port is another. Undefined when it ends before. */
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
