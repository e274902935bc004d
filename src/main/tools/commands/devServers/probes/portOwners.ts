import { readlink } from 'node:fs/promises'
import { outputOf } from '../../../../base/processes/outputOf'
import { isProcessAlive, listProcessTree } from '../../../../base/processes/processTree'

type PortOwnership = 'owned' | 'not-owned' | 'unknown'

interface Listener {
  /** 0 if the process belongs to another user and its id is hidden. */
  pid: number
  port: number
}

/** Returns all ports that are in use. */
export async function listPorts(): Promise<number[]> {
  return [...new Set((await listListeners()).map(({ port }) => port))]
}

export async function listPortListeners(port: number): Promise<number[]> {
  const listeners = await listListeners()
  return [...new Set(listeners.filter((one) => one.port === port).map(({ pid }) => pid))]
}

/**
 * Returns the ports in use on this machine with the working directories of their processes. Processes of other users
 * are missing.
 */
export async function listServersOnMachine(): Promise<{ folder: string; port: number }[]> {
  const listeners = (await listListeners()).filter(({ pid }) => pid > 0 && pid !== process.pid)
  const folders = await readWorkingFolders([...new Set(listeners.map(({ pid }) => pid))])
  const servers = listeners.flatMap(({ pid, port }) => {
    const folder = folders.get(pid)
    return folder ? [{ folder, port }] : []
  })
  return servers.filter(({ port }, at) => servers.findIndex((other) => other.port === port) === at)
}

/** Returns the working directories of processes. Windows doesn't provide them. */
async function readWorkingFolders(pids: number[]): Promise<Map<number, string>> {
  if (process.platform === 'win32' || pids.length === 0) return new Map()
  if (process.platform === 'linux') {
    const read = pids.map(async (pid) => [pid, await readlink(`/proc/${pid}/cwd`).catch(() => '')] as const)
    return new Map(await Promise.all(read))
  }
  const text = await runListing('lsof', ['-a', '-p', pids.join(','), '-d', 'cwd', '-Fpn'])
  return new Map(
    Array.from(text.matchAll(/^p(\d+)\n(?:f.*\n)?n(.*)$/gm), ([, pid, folder = '']) => [Number(pid), folder]),
  )
}

/** Returns the ports on which a process or one of its child processes listens. */
export async function listPortsOf(pid: number): Promise<number[]> {
  const [listeners, tree] = await Promise.all([listListeners(), listProcessTree(pid)])
  return [...new Set(listeners.filter((one) => tree.has(one.pid)).map(({ port }) => port))]
}

/** Whether a process or one of its child processes listens on the port. */
export async function checkPortOwnership(port: number, pid: number | undefined): Promise<PortOwnership> {
  if (pid === undefined) return 'unknown'
  const tree = await listProcessTree(pid)
  if (![...tree].some(isProcessAlive)) return 'unknown'
  return (await listPortListeners(port)).some((listener) => tree.has(listener)) ? 'owned' : 'not-owned'
}

const runListing = (program: string, args: string[]) => outputOf(program, args, 4000)

async function listListeners(): Promise<Listener[]> {
  if (process.platform === 'win32') return readNetstat(await runListing('netstat', ['-ano']))
  // On Linux, lsof misses processes with a bracket in their name, such as those of Next.js.
  const sockets = process.platform === 'linux' ? await runListing('ss', ['-ltnpH']) : ''
  return sockets
    ? readSs(sockets)
    : readLsof(await runListing('lsof', ['-nP', '-iTCP', '-sTCP:LISTEN', '-Fpn']))
}

/** Parses lines of the form "p<pid>", each followed by "n<address>:<port>" for every socket. */
function readLsof(text: string): Listener[] {
  return text.split(/^p/m).flatMap((part) => {
    const pid = Number.parseInt(part)
    return Array.from(part.matchAll(/^n.*:(\d+)$/gm), ([, port]) => ({ pid, port: Number(port) }))
  })
}

function readSs(text: string): Listener[] {
  return text.split('\n').flatMap((line) => {
    const port = /^\S+\s+\d+\s+\d+\s+\S+:(\d+)\s/.exec(line)?.[1]
    if (!port) return []
    const pids = Array.from(line.matchAll(/pid=(\d+)/g), ([, pid]) => Number(pid))
    return (pids.length > 0 ? pids : [0]).map((pid) => ({ pid, port: Number(port) }))
  })
}

/** Parses the output of netstat. Listening sockets have the remote address "0.0.0.0:0" or "[::]:0". */
function readNetstat(text: string): Listener[] {
  const lines = text.matchAll(/^\s*TCP\s+\S+:(\d+)\s+\S+:0\s+\S+\s+(\d+)\s*$/gm)
  return Array.from(lines, ([, port, pid]) => ({ pid: Number(pid), port: Number(port) }))
}
