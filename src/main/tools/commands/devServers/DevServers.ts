import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../../../shared/record'
import { homeFolder } from '../../../base/program/appFolders'
import { readJson, writeJson } from '../../../base/files/jsonFile'
import { isProcessAlive, killProcessTree, processStartTime } from '../../../base/processes/processTree'
import type { CommandOutcome, Exited, Serving } from '../commandOutcome'
import type { RunInFolder } from '../types'
import { LeftBehind } from './LeftBehind'
import { saysPortIsTaken, takenPorts } from './probes/serverOutput'
import { livingMember } from './processGroup'
import { runUntilServing } from './runUntilServing'
import type { ServerProcess } from './ServerProcess'
import { runDevServer, stopped, type DevServerStart } from './runDevServer'

interface DevServerEntry {
  /** -1 when unknown. */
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

/** The development servers that the agent has started: a folder may have one for its page and one for its data. */
export class DevServers {
  private readonly runningDevServers = new Map<string, RunningServer>()
  private readonly pendingDevServerStarts = new Map<string, Promise<CommandOutcome>>()
  /** Those that are still starting too. */
  private readonly living = new Set<ServerProcess>()
  private readonly leftBehind = new LeftBehind()
  private saved: Promise<void> = Promise.resolve()

  constructor(private readonly registryFile = join(homeFolder(), '.quorvel', 'dev-servers.json')) {}

  /** Starts a server in place of the same one before. A start of it that is under way serves both callers. */
  async start(start: DevServerStart): Promise<CommandOutcome> {
    const key = keyOf(start)
    const pending = this.pendingDevServerStarts
    for (let other = pending.get(key); other; other = pending.get(key)) {
      await other.catch(() => {}) // its own caller hears of it
      const running = this.runningDevServers.get(key)
      if (running) return reuse(running)
    }
    if (start.signal?.aborted) return stopped('abort', start)
    const started = this.startAnew(start)
    pending.set(key, started)
    try {
      return await started
    } finally {
      pending.delete(key)
    }
  }

  /** Runs a command of which nobody knows yet whether it is a server. */
  runUntilServing(command: string, options: RunInFolder): Promise<CommandOutcome> {
    return runUntilServing(command, { ...options, leftBehind: this.leftBehind })
  }

  /** Takes over what a program has left running, to end it with this one. */
  async keepLeftBehind({ group }: Exited, folder: string, program: string): Promise<void> {
    await this.leftBehind.add(group, folder, program)
  }

  /** Where those that run can be reached, with the folders of their projects. */
  addresses(): { folder: string; address: string }[] {
    return [...this.runningDevServers.values()].flatMap(({ url, start: { project: folder } }) =>
      url ? [{ folder, address: new URL(url).origin }] : [],
    )
  }

  /**
   * Ends the servers on these ports for a while, since something else needs them. Returns the function that starts them
   * again; undefined where there are none.
   */
  async pause(ports: number[]): Promise<(() => Promise<void>) | undefined> {
    const paused = await this.stopServers(({ port }) => port !== null && ports.includes(port))
    if (paused.length === 0) return undefined
    return async () => {
      for (const { start } of paused) await this.start({ ...start, signal: undefined, onOutput: undefined })
    }
  }

  /** Ends the servers that an earlier run of the program has left. Called once, at the start. */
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

  /** Ends all that commands have left running. When it resolves they are gone and their ports are free. */
  async cleanupAllDevServers(): Promise<void> {
    this.runningDevServers.clear()
    await Promise.all([...Array.from(this.living, (server) => server.stop()), this.leftBehind.endAll()])
    await this.saved
    await rm(this.registryFile, { force: true }).catch(() => {}) // the next start finds it outdated
  }

  private async startAnew(start: DevServerStart): Promise<CommandOutcome> {
    await this.stopServers((_server, key) => key === keyOf(start))
    const outcome = await this.launch(start)
    if (!saysPortIsTaken(failureOf(outcome))) return outcome
    // Most likely the same server started in another way: `npm start` before, `node server.js` now.
    const taken = takenPorts(failureOf(outcome))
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
      this.living.add(started)
      void started.ended.then(() => {
        this.living.delete(started)
        this.forgetDevServer(key, started)
      })
    })
    const pid = server?.pid && (await livingMember(server.pid))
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

const longestStartMs = 180_000
const clockStepMs = 2000

/**
 * The system gives the ids of ended processes to new ones. A server is registered soon after its birth:
 * whatever was born at another time is somebody else's.
 */
async function isSameProcess({ pid, startedAt }: Registry['entries'][number]): Promise<boolean> {
  const born = isProcessAlive(pid) ? await processStartTime(pid) : undefined
  return born !== undefined && born < startedAt + clockStepMs && born > startedAt - longestStartMs
}
