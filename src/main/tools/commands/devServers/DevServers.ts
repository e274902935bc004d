import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../../../shared/record'
import { homeFolder } from '../../../base/program/appFolders'
import { readJson, writeJson } from '../../../base/files/jsonFile'
import { isProcessAlive, killProcessTree, processStartTime } from '../../../base/processes/processTree'
import type { CommandOutcome, Exited, Serving } from '../commandOutcome'
import type { RunInFolder } from '../types'
import { BackgroundProcesses } from './BackgroundProcesses'
import { reportsPortInUse, portsInUse } from './probes/serverOutput'
import { findRunningMember } from './processGroup'
import { runUntilServing } from './runUntilServing'
import type { ServerProcess } from './ServerProcess'
import { runDevServer, stopped, type DevServerStart } from './runDevServer'

interface DevServerEntry {
  /** -1 if unknown. */
  pid: number
  url: string | null
  port: number | null
  command: string
  startedAt: number
}

interface RunningServer extends DevServerEntry {
  start: DevServerStart
  server: ServerProcess
}

/**
 * Manages the development servers that the agent has started. A folder can have several, such as one for the page and
 * one for the data.
 */
export class DevServers {
  private readonly runningDevServers = new Map<string, RunningServer>()
  private readonly pendingDevServerStarts = new Map<string, Promise<CommandOutcome>>()
  /** All servers, including those that are still starting. */
  private readonly activeServers = new Set<ServerProcess>()
  private readonly backgroundProcesses = new BackgroundProcesses()
  private saved: Promise<void> = Promise.resolve()

  constructor(private readonly registryFile = join(homeFolder(), '.quorvel', 'dev-servers.json')) {}

  /** Starts a server, or restarts it if it is running. Simultaneous calls for the same server share one start. */
  async start(start: DevServerStart): Promise<CommandOutcome> {
    const key = keyOf(start)
    const pending = this.pendingDevServerStarts
    for (let other = pending.get(key); other; other = pending.get(key)) {
      await other.catch(() => {}) // the error is reported to the other caller
      const running = this.runningDevServers.get(key)
      if (running) return reuse(running)
    }
    if (start.signal?.aborted) return stopped('abort', start)
    const started = this.restart(start)
    pending.set(key, started)
    try {
      return await started
    } finally {
      pending.delete(key)
    }
  }

  /** Runs a command that could turn out to be a server. */
  runUntilServing(command: string, options: RunInFolder): Promise<CommandOutcome> {
    return runUntilServing(command, { ...options, backgroundProcesses: this.backgroundProcesses })
  }

  /** Takes over the processes that a program has left running, so that they end with this program. */
  async trackBackgroundProcesses({ group }: Exited, folder: string, program: string): Promise<void> {
    await this.backgroundProcesses.add(group, folder, program)
  }

  /** Returns the addresses of the running servers with the folders of their projects. */
  addresses(): { folder: string; address: string }[] {
    return [...this.runningDevServers.values()].flatMap(({ url, start: { project: folder } }) =>
      url ? [{ folder, address: new URL(url).origin }] : [],
    )
  }

  /**
   * Stops the servers on the given ports, because something else needs them. Returns a function that restarts them,
   * or undefined if there are none.
   */
  async pause(ports: number[]): Promise<(() => Promise<void>) | undefined> {
    const paused = await this.stopServers(({ port }) => port !== null && ports.includes(port))
    if (paused.length === 0) return undefined
    return async () => {
      for (const { start } of paused) await this.start({ ...start, signal: undefined, onOutput: undefined })
    }
  }

  /** Stops the servers that an earlier run of the program has left running. Called once at the start. */
  async cleanupOrphanDevServers(): Promise<void> {
    try {
      const registry = await readJson(this.registryFile, isRegistry)
      if (!registry) return
      await Promise.all(
        registry.entries.map(async (entry) => (await isSameProcess(entry)) && killProcessTree(entry.pid)),
      )
      await rm(this.registryFile, { force: true })
    } catch (error) {
      console.warn('[DevServer] 启动清理失败:', error)
    }
  }

  /** Stops all processes that commands have left running. Resolves once they have ended and their ports are free. */
  async cleanupAllDevServers(): Promise<void> {
    this.runningDevServers.clear()
    await Promise.all([
      ...Array.from(this.activeServers, (server) => server.stop()),
      this.backgroundProcesses.endAll(),
    ])
    await this.saved
    await rm(this.registryFile, { force: true }).catch(() => {}) // the next start ignores outdated entries
  }

  private async restart(start: DevServerStart): Promise<CommandOutcome> {
    await this.stopServers((_server, key) => key === keyOf(start))
    const outcome = await this.launch(start)
    if (!reportsPortInUse(failureOf(outcome))) return outcome
    // The port is probably used by the same server, started with another command such as `npm start` instead of `node
    // server.js`.
    const taken = portsInUse(failureOf(outcome))
    const ended = await this.stopServers(
      ({ start: { project }, port }) =>
        project === start.project && (taken.length === 0 || (port !== null && taken.includes(port))),
    )
    if (ended.length === 0) return outcome
    const again = await this.launch(start)
    const names = ended.map(({ command }) => `"${command.slice(0, 80)}"`).join('、')
    const note = `端口被占用，为此关闭了之前启动的 ${names}。`
    return again.kind === 'serving' ? { ...again, note: [note, again.note].filter(Boolean).join('') } : again
  }

  private async stopServers(
    isMeant: (server: RunningServer, key: string) => boolean,
  ): Promise<RunningServer[]> {
    const meant = [...this.runningDevServers].filter(([key, server]) => isMeant(server, key))
    await Promise.all(
      meant.map(([key, { server }]) => {
        this.forgetDevServer(key, server)
        return server.stop()
      }),
    )
    return meant.map(([, server]) => server)
  }

  private async launch(start: DevServerStart): Promise<CommandOutcome> {
    const { command } = start
    const key = keyOf(start)
    let server: ServerProcess | undefined
    const outcome = await runDevServer(start, (started) => {
      server = started
      this.activeServers.add(started)
      void started.ended.then(() => {
        this.activeServers.delete(started)
        this.forgetDevServer(key, started)
      })
    })
    const pid = server?.pid && (await findRunningMember(server.pid))
    if (outcome.kind === 'serving' && server && pid) {
      const { url } = outcome
      this.runningDevServers.set(key, {
        ...{ pid, url, port: portOf(url), command, startedAt: Date.now() },
        start,
        server,
      })
      await this.saveDevServerRegistry()
    }
    return outcome
  }

  private forgetDevServer(key: string, server: ServerProcess): void {
    if (this.runningDevServers.get(key)?.server !== server) return
    this.runningDevServers.delete(key)
    void this.saveDevServerRegistry()
  }

  private saveDevServerRegistry(): Promise<void> {
    const running = [...this.runningDevServers.values()]
    const entries = running.map(({ pid, command, start: { project: cwd }, startedAt }) => ({
      pid,
      command,
      cwd,
      startedAt,
    }))
    this.saved = writeJson(this.registryFile, { version: 1, entries }, { indent: 0 }).catch((error) => {
      console.warn('[DevServer] 持久化注册表失败:', error)
    })
    return this.saved
  }
}

function keyOf({ project, name }: DevServerStart): string {
  return `${project}\n${name}`
}

function reuse({ url, pid }: DevServerEntry): Serving {
  const stdout = `Dev server 已由并发的另一次调用启动（${url ?? `PID ${pid}`}），本次已复用该实例，未重复启动。`
  return { kind: 'serving', url, stdout, isReused: true }
}

function failureOf(outcome: CommandOutcome): string {
  if (outcome.kind === 'broken') return `${outcome.error}\n${outcome.stdout}`
  return outcome.kind === 'exited' && outcome.reason ? `${outcome.reason}\n${outcome.stdout}` : ''
}

function portOf(address: string | null): number | null {
  if (!address) return null
  const { port, protocol } = new URL(address)
  return Number(port) || (protocol === 'https:' ? 443 : 80)
}

type Registry = { entries: { pid: number; startedAt: number }[] }

function isRegistry(value: unknown): value is Registry {
  return (
    isRecord(value) &&
    Array.isArray(value.entries) &&
    value.entries.every(
      (entry) => isRecord(entry) && typeof entry.pid === 'number' && typeof entry.startedAt === 'number',
    )
  )
}

const maxStartMs = 180_000
const clockStepMs = 2000

/**
 * Whether the process with this id is the registered one. The system reuses ids, so the start time has to match, too.
 */
async function isSameProcess({ pid, startedAt }: Registry['entries'][number]): Promise<boolean> {
  const born = isProcessAlive(pid) ? await processStartTime(pid) : undefined
  return born !== undefined && born < startedAt + clockStepMs && born > startedAt - maxStartMs
}
