import { readdir, readFile, readlink } from 'node:fs/promises'

/** The access modes of an open file, as `open` takes them, and those that include writing. */
const accessModes = 3
const writingModes = [1, 2]

/**
 * Whether another process keeps a file open for writing. A file that is replaced meanwhile would miss what that process
 * writes next. Only Linux can tell.
 */
export async function isWrittenByOthers(path: string): Promise<boolean> {
  if (process.platform !== 'linux') return false
  const others = (await readdir('/proc')).filter((name) => /^\d+$/.test(name) && name !== String(process.pid))
  const found = await Promise.all(others.map((pid) => writes(pid, path)))
  return found.includes(true)
}

async function writes(pid: string, path: string): Promise<boolean> {
  const open = await readdir(`/proc/${pid}/fd`).catch(() => []) // it has ended, or belongs to another user
  const targets = await Promise.all(open.map((id) => readlink(`/proc/${pid}/fd/${id}`).catch(() => '')))
  for (const [at, target] of targets.entries()) {
    if (target !== path) continue
    const state = await readFile(`/proc/${pid}/fdinfo/${open[at]}`, 'utf8').catch(() => '')
    const flags = Number.parseInt(/^flags:\s*(\d+)/m.exec(state)?.[1] ?? '0', 8)
    if (writingModes.includes(flags & accessModes)) return true
  }
  return false
}
