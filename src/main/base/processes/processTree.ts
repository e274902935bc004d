import { execFile, execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { environmentFor } from './environmentFor'

const politeMs = 1500

interface Lifetime {
  start: number
  end?: number
}

/**
 * When this program's child processes have run, by their ids. Windows soon gives the id of an ended process to another
 * program, and still lists the ended process as the parent of those that it has started.
 */
const lifetimes = new Map<number, Lifetime>()

export function noteStart(pid: number): void {
  lifetimes.set(pid, { start: Date.now() - 1000 }) // it may have started others before this line runs
}

export function noteEnd(pid: number): void {
  const lifetime = lifetimes.get(pid)
  if (lifetime) lifetime.end = Date.now()
}

/** Whether a process is running and can receive signals. */
export function isProcessAlive(pid: number | undefined): boolean {
  return isProcessId(pid) && signal(pid, 0) && !hasEnded(pid)
}

/** Whether a process group still has members, including ended ones that their parent hasn't noticed. */
export function hasMembers(group: number): boolean {
  return isProcessId(group) && signal(-group, 0)
}

/**
 * Ends a process and everything that it has started: first with SIGTERM, and after 1.5 s with SIGKILL. Never rejects.
 */
export async function killProcessTree(pid: number | undefined): Promise<void> {
  if (!isProcessId(pid) || pid === process.pid) return
  if (process.platform === 'win32') {
    // If the process itself has ended, taskkill doesn't find what it has left running.
    const hasEnded = lifetimes.get(pid)?.end !== undefined || !isProcessAlive(pid)
    const found = hasEnded ? [...(await listProcessTree(pid))].filter(isProcessAlive) : [pid]
    if (found.length > 0) await run('taskkill', taskkillArguments(found), 8000)
    return
  }
  let living = [...(await listProcessTree(pid))]
  for (const target of [-pid, ...living]) signal(target, 'SIGTERM')
  for (const end = Date.now() + politeMs; Date.now() < end; await wait(30)) {
    living = living.filter(isProcessAlive)
    if (living.length === 0) break
  }
  for (const target of [-pid, ...living]) signal(target, 'SIGKILL')
}

/** Kills several process trees synchronously, while the program exits. */
export function killProcessTreesNow(pids: number[]): void {
  if (process.platform !== 'win32') {
    for (const pid of pids) signal(-pid, 'SIGKILL')
  } else if (pids.length > 0) {
    try {
      const env = environmentFor('helper')
      const options = { env, windowsHide: true, stdio: 'ignore', timeout: 3000 } as const
      execFileSync('taskkill', taskkillArguments(pids), options)
    } catch {
      // Processes that have already ended count as failures.
    }
  }
}

function taskkillArguments(pids: number[]): string[] {
  return ['/T', '/F', ...pids.flatMap((pid) => ['/PID', String(pid)])]
}

/**
 * Returns a process and everything that it has started. This includes the members of its process group, whose parents
 * may have ended, and descendants that have left the group.
 */
export async function listProcessTree(pid: number): Promise<Set<number>> {
  const table = await processTable()
  if (process.platform === 'win32') return treeByStartTimes(pid, table, lifetimes.get(pid))
  const tree = new Set([pid, ...table.filter((row) => row.group === pid).map((row) => row.pid)])
  for (const member of tree) for (const row of table) if (row.parent === member) tree.add(row.pid)
  return tree
}

/**
 * Returns a process, unless it has ended, and everything that it has started. A process only counts as started by
 * another one if that was running then, because ids are reused.
 */
export function treeByStartTimes(
  pid: number,
  table: readonly Pick<ProcessRow, 'pid' | 'parent' | 'start'>[],
  lifetime?: Lifetime,
): Set<number> {
  const starts = new Map(table.map((row) => [row.pid, row.start]))
  const tree = new Set([pid])
  for (const member of tree) {
    const { start, end = Infinity } = (member === pid && lifetime) || {
      start: starts.get(member) ?? Infinity,
    }
    for (const row of table)
      if (row.parent === member && row.start >= start && row.start <= end) tree.add(row.pid)
  }
  if (lifetime?.end !== undefined) tree.delete(pid)
  return tree
}

/** Returns a text that distinguishes a process from a later one with the same id. Only available on Linux. */
export function processMark(pid: number): string | undefined {
  if (process.platform !== 'linux') return undefined
  try {
    const boot = readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim()
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
    const startedAt = stat.slice(stat.lastIndexOf(')') + 2).split(' ')[19]
    return startedAt && `${boot} ${startedAt}`
  } catch {
    return undefined // the process has ended
  }
}

/** Returns when a process was started, in milliseconds; some systems only store seconds. */
export async function processStartTime(pid: number): Promise<number | undefined> {
  if (!isProcessId(pid)) return undefined
  const text =
    process.platform === 'win32'
      ? await powershell(`(Get-Process -Id ${pid}).StartTime.ToUniversalTime().ToString('o')`)
      : await run('ps', ['-o', 'lstart=', '-p', String(pid)])
  return Date.parse(text.trim()) || undefined
}

interface ProcessRow {
  pid: number
  parent: number
  group: number
  /** In milliseconds; only known on Windows. */
  start: number
}

async function processTable(): Promise<ProcessRow[]> {
  const lines =
    process.platform === 'win32'
      ? await powershell(
          "Get-CimInstance Win32_Process | ForEach-Object { '{0} {1} 0 {2:o}' -f $_.ProcessId, $_.ParentProcessId, $_.CreationDate }",
        )
      : await run('ps', ['-eo', 'pid=,ppid=,pgid='])
  const rows = lines.matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)[^\S\n]*(\S*)\s*$/gm)
  return Array.from(rows, ([, pid, parent, group, start = '']) => ({
    pid: Number(pid),
    parent: Number(parent),
    group: Number(group),
    start: Date.parse(start) || 0,
  }))
}

/** Rejects special ids: signals to 0, -1 and 1 would reach this program, everything the user runs, or the system. */
function isProcessId(pid: number | undefined): pid is number {
  return Number.isSafeInteger(pid) && (pid as number) > 1
}

/** Whether a process has ended. Linux keeps it in its table until its parent has noticed. */
function hasEnded(pid: number): boolean {
  if (process.platform !== 'linux') return false
  try {
    return /^\d+ \(.*\) [ZX]/s.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return false
  }
}

function signal(target: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(target, name)
  } catch {
    return false
  }
}

function powershell(command: string): Promise<string> {
  return run('powershell', ['-NoProfile', '-NonInteractive', '-Command', command], 8000)
}

/** Returns an empty text if the program fails or doesn't exist. */
function run(program: string, args: string[], timeout = 2000): Promise<string> {
  // Otherwise `ps` prints dates in the user's language.
  const env = { ...environmentFor('helper'), LC_ALL: 'C' }
  return new Promise((resolve) => {
    execFile(program, args, { timeout, env, maxBuffer: 10_000_000, windowsHide: true }, (_error, stdout) =>
      resolve(stdout),
    )
  })
}
