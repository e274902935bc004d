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
  reportsPortInUse,
  summarizeServerLog,
} from './probes/serverOutput'
import { ServerProcess, type ServerEnd } from './ServerProcess'

export interface DevServerStart extends RunInFolder {
  command: string
  /** The folder in which the server runs. The command line can change it with `cd`. */
  project: string
  /** Distinguishes the servers of one project. */
  name: string
  /** Whether the command is a watcher, which serves nothing but reacts to changed files. */
  isWatcher?: boolean
  /** Whether the command line does other work before it starts the server, such as an install. */
  isPrepared?: boolean
}

const checkIntervalMs = 300
/** Ports are listed less often than the output is read, because that takes longer. */
const checksPerPortListing = 5
const maxSearchMs = 15_000
const maxPreparationMs = 90_000
const observedMs = 1000
const maxColdStartMs = 60_000
const quietMs = 2000
/** How long a server may take to switch to another port if its port is in use. */
const maxPortSwitchMs = 5000

/**
 * Starts a server and returns once it works or has failed. If it doesn't work, it is stopped.
 * @param own called immediately with the process, so that the caller can stop it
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
    server.ended.then((end) => watch.outcomeOfEnd(end)),
    watch.follow(),
    untilAborted(start.signal, over.signal).then(() => stopped('abort', start, server.output)),
    untilTimeout(start, over.signal).then(() => stopped('timeout', start, server.output)),
  ])
  over.abort()
  server.stopRecording()
  if (outcome.kind !== 'serving') await server.stop()
  return outcome
}

/** Also tries common ports, because some machines have no program that lists the ports in use. */
async function listTakenPorts(): Promise<number[]> {
  const answering = await Promise.all(DEV_PORTS.map(portAnswers))
  return [...(await listPorts()), ...DEV_PORTS.filter((_port, index) => answering[index])]
}

/** Returns the outcome for a start that was aborted or has timed out. */
export function stopped(by: 'abort' | 'timeout', start: DevServerStart, stdout = ''): Stopped {
  return { kind: 'stopped', by, reason: stopText(by, start.command, start), stdout, stderr: '' }
}

/** Resolves after the time limit, which is longer than for ordinary commands. Never resolves without a limit. */
async function untilTimeout({ timeoutMs }: DevServerStart, over: AbortSignal): Promise<void> {
  if (!timeoutMs) return new Promise(() => {})
  await wait(Math.max(timeoutMs, maxColdStartMs), undefined, { signal: over }).catch(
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

  outcomeOfEnd(end: ServerEnd): CommandOutcome {
    if ('error' in end) return { kind: 'failed', reason: `Dev server 启动失败: ${end.error.message}` }
    const { exitCode } = end
    const stdout = this.server.output
    // A build or script whose command looks like that of a server has finished.
    const reason = exitCode === 0 ? undefined : exitReason(stdout, exitCode)
    return { kind: 'exited', exitCode: exitCode ?? -1, stdout, stderr: '', reason }
  }

  async follow(): Promise<CommandOutcome> {
    try {
      if (this.start.isWatcher) return await this.firstReport()
      const printedAddress = await this.findAddress()
      await this.wait(observedMs)
      return await this.verifyServer(printedAddress)
    } catch (error) {
      if (this.over.aborted) return new Promise(() => {}) // the end of the process is reported by `outcomeOfEnd`
      const message = messageOf(error)
      return this.failed(`Dev server 启动失败: ${message}`, message)
    }
  }

  /** Returns a watcher's output after its first run. */
  private async firstReport(): Promise<CommandOutcome> {
    let lastText = Date.now()
    this.server.onText = () => (lastText = Date.now())
    const end = Date.now() + maxColdStartMs
    while (Date.now() < end && (!this.server.output || Date.now() - lastText < quietMs))
      await this.wait(checkIntervalMs)
    const note = '命令在后台继续监视文件的改动，随程序一起结束。'
    return { kind: 'serving', url: null, stdout: this.server.output, note }
  }

  /**
   * Returns the address that the server prints, or else one that is found by its ports. Returns undefined for a
   * server that doesn't use HTTP. A command that opens no port isn't a server, so this method keeps waiting for its
   * end.
   */
  private async findAddress(): Promise<string | undefined> {
    const { server, start, takenBefore, ownPorts } = this
    const end = Date.now() + (start.isPrepared ? maxPreparationMs : maxSearchMs)
    let silent: string | undefined
    for (let looks = 1; ; looks++) {
      await this.wait(checkIntervalMs)
      const address = extractServerUrl(server.output, ownPorts)
      if (address && isOwnHost(new URL(address).hostname)) return address
      if (looks % checksPerPortListing > 0) continue
      // Another server of the same command could still print its address, so a server without one is only accepted at
      // the next check.
      if (silent) return silent
      silent = await findOwnAddress(server.pid, ownPorts)
      if (Date.now() < end || silent) continue
      const foreignPorts = [...takenBefore, ...ownPorts]
      const search = { folder: start.project, output: server.output, foreignPorts, pid: server.pid }
      const found = await probeProjectPorts(search)
      if (found || reportsPortInUse(server.output) || (await this.openPorts()).length > 0) return found
    }
  }

  private async openPorts(): Promise<number[]> {
    return this.server.pid === undefined ? [] : listPortsOf(this.server.pid)
  }

  private async verifyServer(printedAddress: string | undefined): Promise<CommandOutcome> {
    const address = printedAddress && (await this.ownAddress(printedAddress))
    const { output } = this.server
    const buildError = findBuildError(output)
    if (printedAddress && !address && buildError) return this.failed(`构建失败: ${buildError}`)
    if (printedAddress && !address)
      return this.failed(
        `URL 验证失败: ${printedAddress} 上运行的内容与当前项目不匹配（该端口可能被其他项目占用，或服务没有启动），不能作为目标项目的预览地址。请检查端口占用情况后重试。`,
        `URL 验证失败: ${printedAddress} 不属于当前项目`,
      )
    const summary = summarizeServerLog(output)
    if (!address && reportsPortInUse(output)) {
      const text = 'Dev server 未能启动：目标端口被占用。'
      return this.failed(summary ? `${text}日志: ${summary}` : text, '目标端口被占用，服务未启动')
    }
    const health = address ? await this.waitForHealthy(address) : await this.withoutHttp()
    if (health.status === 'compile-error') {
      return { ...this.failed(`页面验证失败: ${health.detail}`), url: address ?? null, health }
    }
    // Some servers build a page only on request, and report errors only in the terminal.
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

  /**
   * Returns the given address if the server uses its port, or else the address that the server does use. Returns
   * undefined if the port belongs to another program.
   */
  private async ownAddress(printedAddress: string): Promise<string | undefined> {
    const port = Number(new URL(printedAddress).port)
    const isTaken = this.takenBefore.includes(port)
    const end = Date.now() + (isTaken ? maxPortSwitchMs : maxColdStartMs)
    for (;;) {
      if (port && (await this.usesPort(port))) return printedAddress
      const own = await findOwnAddress(this.server.pid, this.ownPorts)
      if (own) return own
      if (Date.now() > end || findBuildError(this.server.output)) return undefined
      await this.wait(500)
    }
  }

  /**
   * Whether the server uses the port. A port that was free before the start counts, too, because it can belong to a
   * container that the server has started.
   */
  private async usesPort(port: number): Promise<boolean> {
    if ((await checkPortOwnership(port, this.server.pid)) === 'owned') return true
    return !this.takenBefore.includes(port) && (await portAnswers(port))
  }

  private async waitForHealthy(address: string): Promise<ServerHealth> {
    const end = Date.now() + maxColdStartMs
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

/** Whether a host is this machine. Servers also print links to their documentation. */
function isOwnHost(host: string): boolean {
  const own = Object.values(networkInterfaces()).flatMap(
    (addresses) => addresses?.map(({ address }) => address) ?? [],
  )
  return host === 'localhost' || host.endsWith('.localhost') || own.includes(host.replace(/^\[|\]$/g, ''))
}
