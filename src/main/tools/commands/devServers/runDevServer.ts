import { networkInterfaces } from 'node:os'
import { setTimeout as wait } from 'node:timers/promises'
import { messageOf } from '../../../../shared/result'
import { stopText } from '../launch/launchCommand'
import type { Broken, CommandOutcome, ServerHealth, Stopped } from '../commandOutcome'
import type { RunInFolder } from '../types'
import { probeCompileErrors } from './probes/probeCompileErrors'
import { DEV_PORTS, findOwnAddress, probeProjectPorts } from './probes/findAddress'
import { portAnswers, probeHttpStatus } from './probes/fetchPage'
import { checkPortOwnership, listPorts } from './probes/portOwners'
import { getAppSelfDevPorts } from './probes/ownPorts'
import {
  exitReason,
  extractServerUrl,
  findBuildError,
  saysPortIsTaken,
  summarizeServerLog,
} from './probes/serverOutput'
import { ServerProcess, type ServerEnd } from './ServerProcess'

export interface DevServerStart extends RunInFolder {
  command: string
  /** The server's own folder, which the command line may change to. */
  project: string
  /** Tells the servers of one project apart. */
  name: string
  /** It serves nothing, but works on whenever a file changes. */
  isWatcher?: boolean
  /** Other work of the command line, such as an install, comes before the server. */
  isPrepared?: boolean
}

const lookEveryMs = 300
/** Listing ports costs more than reading the output. */
const looksBeforePorts = 5
const longestSearchMs = 15_000
const longestPreparationMs = 90_000
const observedMs = 1000
const longestColdStartMs = 60_000
const quietMs = 2000
/** How long a server may take to find another port than the one that is taken. */
const longestSwitchMs = 5000

/**
 * Starts a server and answers once it is known how that went. Only one that works is left running.
 * `own` is given the process at once, to end it with the program.
 */
export async function runDevServer(
  start: DevServerStart,
  own: (server: ServerProcess) => void,
): Promise<CommandOutcome> {
  const takenBefore = await listTakenPorts()
  const server = new ServerProcess(start.command, start)
  own(server)
  const over = new AbortController()
  const watch = new StartWatch(server, start, takenBefore, over.signal)
  const outcome = await Promise.race<CommandOutcome>([
    server.ended.then((end) => watch.answerEnd(end)),
    watch.follow(),
    untilAborted(start.signal, over.signal).then(() => abortedStart(start)),
  ])
  over.abort()
  server.forgetOutput()
  if (outcome.kind !== 'serving') await server.stop()
  return outcome
}

/** Some machines have no program that lists ports. */
async function listTakenPorts(): Promise<number[]> {
  const answering = await Promise.all(DEV_PORTS.map(portAnswers))
  return [...(await listPorts()), ...DEV_PORTS.filter((_port, index) => answering[index])]
}

/** The answer to a caller who no longer wants the server. */
export function abortedStart({ command }: DevServerStart): Stopped {
  return { kind: 'stopped', by: 'abort', reason: stopText('abort', command), stdout: '', stderr: '' }
}

function untilAborted(signal: AbortSignal | undefined, over: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (signal?.aborted) resolve()
    signal?.addEventListener('abort', () => resolve(), { signal: over })
  })
}

class StartWatch {
  private readonly ownPorts = getAppSelfDevPorts()

  constructor(
    private readonly server: ServerProcess,
    private readonly start: DevServerStart,
    private readonly takenBefore: readonly number[],
    private readonly over: AbortSignal,
  ) {}

  answerEnd(end: ServerEnd): CommandOutcome {
    if ('error' in end) return { kind: 'failed', reason: `Dev server 启动失败: ${end.error.message}` }
    const { exitCode } = end
    const stdout = this.server.output
    // A build or a script under a server's name has done its work.
    const reason = exitCode === 0 ? undefined : exitReason(stdout, exitCode)
    return { kind: 'exited', exitCode: exitCode ?? -1, stdout, stderr: '', reason }
  }

  async follow(): Promise<CommandOutcome> {
    try {
      if (this.start.isWatcher) return await this.firstReport()
      const told = await this.findAddress()
      const failure = await this.observe()
      if (failure) return this.failed(`Dev server 启动失败: ${failure}`, failure)
      return await this.confirm(told)
    } catch (error) {
      if (this.over.aborted) return new Promise(() => {}) // the end of the process has been answered
      const message = messageOf(error)
      return this.failed(`Dev server 启动失败: ${message}`, message)
    }
  }

  /** What it has to say after its first round. */
  private async firstReport(): Promise<CommandOutcome> {
    let lastText = Date.now()
    this.server.onText = () => (lastText = Date.now())
    const end = Date.now() + longestColdStartMs
    while (Date.now() < end && (!this.server.output || Date.now() - lastText < quietMs))
      await this.wait(lookEveryMs)
    const note = '命令在后台继续监视文件的改动，随程序一起结束。'
    return { kind: 'serving', url: null, stdout: this.server.output, note }
  }

  /** The address that the server tells, or else one at which it is found. */
  private async findAddress(): Promise<string | undefined> {
    const { server, start, takenBefore, ownPorts } = this
    const end = Date.now() + (start.isPrepared ? longestPreparationMs : longestSearchMs)
    let silent: string | undefined
    for (let looks = 1; Date.now() < end; looks++) {
      await this.wait(lookEveryMs)
      const address = extractServerUrl(server.output, ownPorts)
      if (address && isOwnHost(new URL(address).hostname)) return address
      if (looks % looksBeforePorts > 0) continue
      // One that says nothing gets some time: another server of the same command may yet speak.
      if (silent) return silent
      silent = await findOwnAddress(server.pid, ownPorts)
    }
    const foreignPorts = [...takenBefore, ...ownPorts]
    return probeProjectPorts({ folder: start.project, output: server.output, foreignPorts, pid: server.pid })
  }

  /** Watches the output for a while; a line that tells of a failed build ends this early. */
  private async observe(): Promise<string | undefined> {
    const found = new Promise<string>((resolve) => {
      this.server.onText = () => {
        const line = findBuildError(this.server.output)
        if (line) resolve(line)
      }
    })
    return Promise.race([found, this.wait(observedMs)])
  }

  private async confirm(told: string | undefined): Promise<CommandOutcome> {
    const buildError = findBuildError(this.server.output)
    if (buildError) return { ...this.failed(`构建失败: ${buildError}`), url: told ?? null }
    const address = told && (await this.ownAddress(told))
    if (told && !address)
      return this.failed(
        `URL 验证失败: ${told} 上运行的内容与当前项目不匹配（该端口可能被其他项目占用，或服务没有启动），不能作为目标项目的预览地址。请检查端口占用情况后重试。`,
        `URL 验证失败: ${told} 不属于当前项目`,
      )
    const summary = summarizeServerLog(this.server.output)
    if (!address && saysPortIsTaken(this.server.output)) {
      const text = 'Dev server 未能启动：目标端口被占用。'
      return this.failed(summary ? `${text}日志: ${summary}` : text, '目标端口被占用，服务未启动')
    }
    const health = address ? await this.waitForHealthy(address) : noAddress
    if (health.status === 'compile-error') {
      return { ...this.failed(`页面验证失败: ${health.detail}`), url: address ?? null, health }
    }
    // Some build a page only when it is asked for, and tell the terminal alone how that went.
    const lateError = findBuildError(this.server.output)
    if (lateError) return { ...this.failed(`构建失败: ${lateError}`), url: address ?? null }
    const start = this.start.command.slice(0, 80)
    return {
      kind: 'serving',
      url: address ?? null,
      stdout: reportOf(address, health.status, summary),
      note: `命令 "${start}" 已在后台启动并持续运行（PID 已脱离），健康状态已由系统确认。`,
      health,
    }
  }

  /** The address itself once the server holds its port, else the one it does hold; nothing for another's. */
  private async ownAddress(told: string): Promise<string | undefined> {
    const port = Number(new URL(told).port)
    const isTaken = this.takenBefore.includes(port)
    const end = Date.now() + (isTaken ? longestSwitchMs : longestColdStartMs)
    for (;;) {
      if (port && (await this.holds(port))) return told
      const own = await findOwnAddress(this.server.pid, this.ownPorts)
      if (own) return own
      if (Date.now() > end) return undefined
      await this.wait(500)
    }
  }

  /** What has begun to listen only since then was started by it too, perhaps in a container. */
  private async holds(port: number): Promise<boolean> {
    if ((await checkPortOwnership(port, this.server.pid)) === 'owned') return true
    return !this.takenBefore.includes(port) && (await portAnswers(port))
  }

  private async waitForHealthy(address: string): Promise<ServerHealth> {
    const end = Date.now() + longestColdStartMs
    for (let pause = 500; Date.now() < end; pause = Math.min(pause * 2, 8000)) {
      const status = await probeHttpStatus(address, 2000)
      if (status >= 500)
        return { status: 'compile-error', detail: `HTTP ${status}（页面 5xx，通常是代码编译/运行错误）` }
      if (status > 0) {
        const detail = await probeCompileErrors(address)
        return detail ? { status: 'compile-error', detail } : { status: 'healthy', detail: '' }
      }
      await this.wait(pause)
    }
    return {
      status: 'unreachable',
      detail:
        '冷启动窗口（60s）内服务始终不可达：可能仍在冷启动、端口未绑定或进程已崩溃。请先检查启动日志定位原因，不要盲目重启（避免端口漂移）。',
    }
  }

  private failed(error: string, shortText = error): Broken {
    const stdout = summarizeServerLog(this.server.output) || shortText
    return { kind: 'broken', error, stdout, url: null }
  }

  private wait(ms: number): Promise<undefined> {
    return wait(ms, undefined, { signal: this.over })
  }
}

/** Servers also tell of their documentation, or of where else they can be reached. */
function isOwnHost(host: string): boolean {
  const own = Object.values(networkInterfaces()).flatMap(
    (addresses) => addresses?.map(({ address }) => address) ?? [],
  )
  return host === 'localhost' || host.endsWith('.localhost') || own.includes(host.replace(/^\[|\]$/g, ''))
}

const noAddress: ServerHealth = {
  status: 'unreachable',
  detail: '未能提取到访问地址，端口探测未命中本次启动的服务',
}

function reportOf(address: string | undefined, status: ServerHealth['status'], summary: string): string {
  const reached =
    status === 'healthy'
      ? '✅ 服务健康已确认（HTTP 可达 + 页面无编译错误），无需再手动 curl 验证'
      : '⚠️ 冷启动窗口内服务暂不可达，请检查启动日志定位原因（冷启动慢 / 端口未绑定 / 进程崩溃），不要盲目重启'
  const lines = address
    ? [`📌 访问地址: ${address}`, reached]
    : [
        '⚠️ 未能从启动日志提取到访问地址，端口探测也未命中本次启动的服务。请用 curl / lsof 确认服务是否真正启动成功，并检查启动日志。',
      ]
  return ['Dev server 已启动（后台运行中）', ...lines, summary && `  关键日志: ${summary}`].join('\n')
}
