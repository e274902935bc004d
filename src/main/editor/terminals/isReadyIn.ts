import { readlink, realpath } from 'node:fs/promises'
import { outputOf } from '../../base/processes/outputOf'

/** Whether a shell is waiting for a command in this folder. True if the system can't tell. */
export async function isReadyIn(shell: number, folder: string): Promise<boolean> {
  if (process.platform === 'win32') return true
  const [isIdle, place] = await Promise.all([isInFront(shell), folderOf(shell)])
  return isIdle && (!place || place === (await realpath(folder).catch(() => folder)))
}

/** Whether the shell itself is in the foreground, and not a program that it has started. */
async function isInFront(shell: number): Promise<boolean> {
  const [own, front] = (await printed('ps', ['-o', 'pgid=,tpgid=', '-p', String(shell)])).trim().split(/\s+/)
  return own === front
}

async function folderOf(pid: number): Promise<string | undefined> {
  if (process.platform === 'linux') return readlink(`/proc/${pid}/cwd`).catch(() => undefined)
  const fields = await printed('lsof', ['-a', '-p', String(pid), '-d', 'cwd', '-Fn'])
  return /^n(.+)$/m.exec(fields)?.[1]
}

const printed = (program: string, args: string[]) => outputOf(program, args, 2000)
