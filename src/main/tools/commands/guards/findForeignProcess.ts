import { outputOf } from '../../../base/processes/outputOf'
import { listPortListeners } from '../devServers/probes/portOwners'
import type { ProcessEffect } from '../effects/Effect'
import { commandMark } from '../launch/commandEnvironment'

/**
 * Returns a process that a command would end although it wasn't started by a command of the agent. Returns undefined
 * if there is none.
 */
export async function findForeignProcess({ by, text }: ProcessEffect): Promise<string | undefined> {
  if (by === 'unknown' || process.platform === 'win32') return text || '运行时才能确定'
  const all = rowsOf(await listed(['-axww', '-o', 'pid=,args=']))
  if (all.length === 0) return text // the processes couldn't be listed
  const found = await matching(all, by, text)
  if (found.length === 0) return undefined
  const marked = await markedProcesses(found.map(({ pid }) => pid))
  const foreign = found.find(({ pid }) => pid === process.pid || !marked.has(pid))
  return foreign && `${foreign.pid} ${foreign.line.slice(0, 80)}`
}

interface Found {
  pid: number
  line: string
}

async function matching(
  all: readonly Found[],
  by: 'id' | 'name' | 'line' | 'port',
  text: string,
): Promise<Found[]> {
  if (by === 'id') return all.filter(({ pid }) => pid === Number(text))
  if (by === 'port') {
    const listeners = await listPortListeners(Number(text))
    return all.filter(({ pid }) => listeners.includes(pid))
  }
  // Only the literal parts of a pattern are compared. That can match too many processes, but never too few.
  const parts = text.split(/[\\^$.*+?()[\]{}|]+/)
  return all.filter(({ line }) => {
    const subject = by === 'line' ? line : line.split(' ')[0]!.replace(/^.*\//, '')
    return parts.every((part) => subject.includes(part))
  })
}

/**
 * Returns the processes that were started by commands of the agent. Child processes inherit the mark in their
 * environment.
 */
async function markedProcesses(pids: readonly number[]): Promise<Set<number>> {
  const withEnvironment = process.platform === 'darwin' ? '-wwE' : 'eww'
  const rows = rowsOf(await listed([withEnvironment, '-o', 'pid=,args=', '-p', pids.join(',')]))
  return new Set(rows.filter(({ line }) => line.includes(`${commandMark}=`)).map(({ pid }) => pid))
}

const listed = (args: string[]) => outputOf('ps', args, 10_000)

function rowsOf(text: string): Found[] {
  return Array.from(text.matchAll(/^\s*(\d+) (.*)$/gm), ([, pid, line = '']) => ({ pid: Number(pid), line }))
}
