/**
 * Functions that release the locks of this window's tasks. If several windows show a running task, only the
 * one with the lock stores it. The browser releases the lock when that window closes or crashes.
 */
const releases = new Map<string, () => void>()
const elsewhere = new Set<string>()

export const isKeptElsewhere = (id: string): boolean => elsewhere.has(id)

/**
 * Tries to take a task's lock and returns whether this window has it. With `hasMoved`, the lock is taken from
 * a window that has closed.
 */
export function claimTask(id: string, hasMoved = false): Promise<boolean> {
  if (releases.has(id)) return Promise.resolve(true)
  return new Promise((resolve) => {
    const keepLock = (lock: Lock | null) => {
      if (lock) elsewhere.delete(id)
      else elsewhere.add(id)
      resolve(lock !== null)
      return lock && new Promise<void>((release) => releases.set(id, release))
    }
    const way = hasMoved ? { steal: true } : { ifAvailable: true }
    navigator.locks.request(`task ${id}`, way, keepLock).catch(() => {}) // another window has taken the lock
  })
}

/** Releases the lock after a task has ended. Later changes are stored by the window that makes them. */
export function releaseTask(id: string): void {
  elsewhere.delete(id)
  releases.get(id)?.()
  releases.delete(id)
}
