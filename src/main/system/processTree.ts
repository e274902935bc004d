import { execFile, execFileSync } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'

const politeMs = 1500

/** Whether a signal can reach the process. */
export function isProcessAlive(pid: number | undefined): boolean {
  return isProcessId(pid) && signal(pid, 0)
}

/**
 * Ends a process with all that it started: asks first, and forces what is left after 1.5 s.
 * Never fails; resolves when it has done what it can.
 */
export async function killProcessTree(pid: number | undefined): Promise<void> {
  if (!isProcessId(pid) || pid === process.pid) return
  if (process.platform === 'win32') {
    await run('taskkill', ['/PID', String(pid), '/T', '/F'])
    return
  }
  // The group also holds those whose parent has ended, the tree those that left the group.
  const targets = [-pid, ...(await listProcessTree(pid))]
  let living = targets.filter((target) => signal(target, 'SIGTERM'))
  for (const end = Date.now() + politeMs; living.length > 0 && Date.now() < end; await wait(50))
    living = living.filter((target) => signal(target, 0))
  for (const target of living) signal(target, 'SIGKILL')
}

/** Ends several trees at once while the program exits, when nothing can be awaited any more. */
export function killProcessTreesNow(pids: number[]): void {
  if (process.platform !== 'win32') {
    for (const pid of pids) signal(-pid, 'SIGKILL')
  } else if (pids.length > 0) {
    try {
      const args = pids.flatMap((pid) => ['/PID', String(pid)])
      execFileSync('taskkill', ['/T', '/F', ...args], { windowsHide: true, stdio: 'ignore', timeout: 3000 })
    } catch {
      // Those that had already ended count as failures.
    }
  }
}

/** The process and all its descendants; on Windows only itself. */
export async function listProcessTree(pid: number): Promise<Set<number>> {
  const children = new Map<number, number[]>()
  const table = process.platform === 'win32' ? '' : await run('ps', ['-eo', 'pid=,ppid='])
  for (const [, child, parent] of table.matchAll(/^\s*(\d+)\s+(\d+)\s*$/gm)) {
    const siblings = children.get(Number(parent)) ?? []
    children.set(Number(parent), [...siblings, Number(child)])
  }
  const tree = new Set([pid])
  for (const member of tree) for (const child of children.get(member) ?? []) tree.add(child)
  return tree
}

/** Signals to 0, -1 and 1 would reach the program itself, everything the user runs, or the system. */
function isProcessId(pid: number | undefined): pid is number {
  return Number.isSafeInteger(pid) && (pid as number) > 1
}

function signal(target: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(target, name)
  } catch {
    return false
  }
}

function run(program: string, args: string[]): Promise<string> {
  return new Promise((resolve) => {
    const limits = { timeout: 2000, maxBuffer: 10_000_000, windowsHide: true }
    execFile(program, args, limits, (_error, stdout) => resolve(stdout))
  })
}
