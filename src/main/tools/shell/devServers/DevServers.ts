import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../../../shared/record'
import { homeFolder } from '../../../system/appFolders'
import { readJson, writeJson } from '../../../system/jsonFile'
import { isProcessAlive, killProcessTree, processStartTime } from '../../../system/processTree'
import type { ShellExecResult } from '../commandShell'
import { LeftBehind } from './LeftBehind'
import { livingMember } from './processGroup'
import type { ServerProcess } from './ServerProcess'
import { abortedStart, runDevServer, type DevServerStart } from './startDevServer'

interface DevServerEntry {
  /** -1 when unknown. */
  pid: number
  url: string | null
  port: number | null
  command: string
  startedAt: number
}

interface RunningServer extends DevServerEntry {
  server: ServerProcess
}

/** The development servers that the agent has started: one for each project folder. */
export class DevServers {
  private readonly runningDevServers = new Map<string, RunningServer>()
  private readonly pendingDevServerStarts = new Map<string, Promise<ShellExecResult>>()
  /** Those that are still starting too. */
  private readonly living = new Set<ServerProcess>()
  readonly leftBehind = new LeftBehind()
  private saved: Promise<void> = Promise.resolve()

  constructor(private readonly registryFile = join(homeFolder(), '.quorvel', 'dev-servers.json')) {}

  /** Starts a server in place of the folder's old one. A start that is under way there serves both callers. */
  async start(start: DevServerStart): Promise<ShellExecResult> {
    const { folder, cwd } = start
    const pending = this.pendingDevServerStarts
    for (let other = pending.get(folder); other; other = pending.get(folder)) {
      await other.catch(() => {}) // its own caller hears of it
      const running = this.findRunningDevServer(folder)
      if (running) return reuse(running, cwd)
    }
    if (start.signal?.aborted) return abortedStart(start)
    const replaced = this.replace(start)
    pending.set(folder, replaced)
    try {
      return await replaced
    } finally {
      pending.delete(folder)
    }
  }

  findRunningDevServer(folder: string): DevServerEntry | undefined {
    return this.runningDevServers.get(folder)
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

  /** Ends all servers of this run. When it resolves they are gone and their ports are free. */
  async cleanupAllDevServers(): Promise<void> {
    this.runningDevServers.clear()
    await Promise.all([...Array.from(this.living, (server) => server.stop()), this.leftBehind.endServers()])
    await this.saved
    await rm(this.registryFile, { force: true }).catch(() => {}) // the next start finds it outdated
  }

  private async replace(start: DevServerStart): Promise<ShellExecResult> {
    const { folder, command } = start
    const old = this.runningDevServers.get(folder)
    if (old) {
      this.forgetDevServer(folder, old.server)
      await old.server.stop()
    }
    let server: ServerProcess | undefined
    const result = await runDevServer(start, (started) => {
      server = started
      this.living.add(started)
      void started.ended.then(() => {
        this.living.delete(started)
        this.forgetDevServer(folder, started)
      })
    })
    const pid = server?.pid && (await livingMember(server.pid))
    if (result.success && server && pid) {
      const { url = null } = result
      this.runningDevServers.set(folder, {
        ...{ pid, url, port: portOf(url), command, startedAt: Date.now() },
        server,
      })
      await this.saveDevServerRegistry()
    }
    return result
  }

  private forgetDevServer(folder: string, server: ServerProcess): void {
    if (this.runningDevServers.get(folder)?.server !== server) return
    this.runningDevServers.delete(folder)
    void this.saveDevServerRegistry()
  }

  private saveDevServerRegistry(): Promise<void> {
    const entries = Array.from(this.runningDevServers, ([cwd, { pid, command, startedAt }]) => ({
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

function reuse({ url, pid }: DevServerEntry, cwd: string): ShellExecResult {
  return {
    success: true,
    stdout: `Dev server 已由并发的另一次调用启动（${url ?? `PID ${pid}`}），本次已复用该实例，未重复启动。`,
    cwd,
    url,
    devServer: true,
    alreadyRunning: true,
  }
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
