/**
 * Several windows may show a running task. One keeps what becomes of it: the one that began it, or that it has moved to.
 * It holds the task's lock, which the browser takes back when that window ends, however it does.
 */
const releases = new Map<string, () => void>()
const elsewhere = new Set<string>()

export const isKeptElsewhere = (id: string): boolean => elsewhere.has(id)

/** Answers whether the task is this window's from now on. `hasMoved`: the other window has closed, and its lock may linger. */
export function claimTask(id: string, hasMoved = false): Promise<boolean> {
  if (releases.has(id)) return Promise.resolve(true)
  return new Promise((answer) => {
    const hold = (lock: Lock | null) => {
      if (lock) elsewhere.delete(id)
      else elsewhere.add(id)
      answer(lock !== null)
      return lock && new Promise<void>((release) => releases.set(id, release))
    }
    const way = hasMoved ? { steal: true } : { ifAvailable: true }
    navigator.locks.request(`task ${id}`, way, hold).catch(() => {}) // it has moved on
  })
}

/** It has ended: what is done to it now is kept by whoever does it. */
export function releaseTask(id: string): void {
  elsewhere.delete(id)
  releases.get(id)?.()
  releases.delete(id)
}
