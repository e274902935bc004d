import { networkInterfaces } from 'node:os'
import { setTimeout as wait } from 'node:timers/promises'
import { messageOf } from '../../../../shared/result'
import { stopText } from '../launch/launchCommand'
import type { Broken, CommandOutcome, ServerHealth, Stopped } from '../commandOutcome'
import type { RunInFolder } from '../types'
import { findBrokenModule } from './probes/findBrokenModule'
import { DEV_PORTS, findOwnAddress, probeProjectPorts } from './probes/findAddress'
import { portAnswers, probeHttpStatus } from './probes/fetchPage'
import { checkPortOwnership, listPorts, listPortsOf } from './probes/portOwners'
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
    untilAborted(start.signal, over.signal).then(() => stopped('abort', start, server.output)),
    untilTimeout(start, over.signal).then(() => stopped('timeout', start, server.output)),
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

/** The answer to a caller who no longer wants the server, or whose time is up. */
export function stopped(by: 'abort' | 'timeout', start: DevServerStart, stdout = ''): Stopped {
  return { kind: 'stopped', by, reason: stopText(by, start.command, start), stdout, stderr: '' }
}

/** Servers get more time than plain commands. Never resolves without a limit. */
async function untilTimeout({ timeoutMs }: DevServerStart, over: AbortSignal): Promise<void> {
  if (!timeoutMs) return new Promise(() => {})
  await wait(Math.max(timeoutMs, longestColdStartMs), undefined, { signal: over }).catch(
    () => new Promise(() => {}),
  )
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
      await this.wait(observedMs)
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

  /**
   * The address that the server tells, or else one at which it is found; undefined for one that doesn't speak HTTP.
   * What opens no port is no server, and is waited for like any other command.
   */
  private async findAddress(): Promise<string | undefined> {
    const { server, start, takenBefore, ownPorts } = this
    const end = Date.now() + (start.isPrepared ? longestPreparationMs : longestSearchMs)
    let silent: string | undefined
    for (let looks = 1; ; looks++) {
      await this.wait(lookEveryMs)
      const address = extractServerUrl(server.output, ownPorts)
      if (address && isOwnHost(new URL(address).hostname)) return address
      if (looks % looksBeforePorts > 0) continue
      // One that says nothing gets some time: another server of the same command may yet speak.
      if (silent) return silent
      silent = await findOwnAddress(server.pid, ownPorts)
      if (Date.now() < end || silent) continue
      const foreignPorts = [...takenBefore, ...ownPorts]
      const search = { folder: start.project, output: server.output, foreignPorts, pid: server.pid }
      const found = await probeProjectPorts(search)
      if (found || saysPortIsTaken(server.output) || (await this.openPorts()).length > 0) return found
    }
  }

  private async openPorts(): Promise<number[]> {
    return this.server.pid === undefined ? [] : listPortsOf(this.server.pid)
  }

  private async confirm(told: string | undefined): Promise<CommandOutcome> {
    const address = told && (await this.ownAddress(told))
    const { output } = this.server
    const buildError = findBuildError(output)
    if (told && !address && buildError) return this.failed(`构建失败: ${buildError}`)
    if (told && !address)
      return this.failed(
        `URL 验证失败: ${told} 上运行的内容与当前项目不匹配（该端口可能被其他项目占用，或服务没有启动），不能作为目标项目的预览地址。请检查端口占用情况后重试。`,
        `URL 验证失败: ${told} 不属于当前项目`,
      )
    const summary = summarizeServerLog(output)
    if (!address && saysPortIsTaken(output)) {
      const text = 'Dev server 未能启动：目标端口被占用。'
      return this.failed(summary ? `${text}日志: ${summary}` : text, '目标端口被占用，服务未启动')
    }
    const health = address ? await this.waitForHealthy(address) : await this.withoutHttp()
    if (health.status === 'compile-error') {
      return { ...this.failed(`页面验证失败: ${health.detail}`), url: address ?? null, health }
    }
    // Some build a page only when it is asked for, and tell the terminal alone how that went.
    const lateError = findBuildError(this.server.output)
    const lines = [
      'Dev server 已启动（后台运行中）',
      address && `📌 访问地址: ${address}`,
      health.detail,
      lateError && `⚠️ 日志里有报错: ${lateError}`,
      summary && `  关键日志: ${summary}`,
    ]
    return {
      kind: 'serving',
      url: address ?? null,
      stdout: lines.filter(Boolean).join('\n'),
      note: `命令 "${this.start.command.slice(0, 80)}" 在后台继续运行，随程序一起结束。`,
      health,
    }
  }

  private async withoutHttp(): Promise<ServerHealth> {
    const ports = await this.openPorts()
    return { status: 'unreachable', detail: `在端口 ${ports.join('、')} 上监听，但不回答 HTTP 请求` }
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
      if (Date.now() > end || findBuildError(this.server.output)) return undefined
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
      const answer = `GET ${address} 回答 HTTP ${status}`
      if (status >= 500) return { status: 'compile-error', detail: answer }
      if (status > 0) {
        const broken = await findBrokenModule(address)
        return broken ? { status: 'compile-error', detail: broken } : { status: 'healthy', detail: answer }
      }
      if (findBuildError(this.server.output)) break
      await this.wait(pause)
    }
    return { status: 'unreachable', detail: `⚠️ GET ${address} 到现在还没有回答，请查看启动日志` }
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
