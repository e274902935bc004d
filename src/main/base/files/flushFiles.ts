import { execFile } from 'node:child_process'
import { open, stat } from 'node:fs/promises'
import { promisify } from 'node:util'
import { inParallel } from '../../../shared/inParallel'

/** From this number on, it is faster to flush the whole disk than each file. */
const many = 50
/** The disk joins flushes that arrive together. */
const atOnce = 16

/** Writes files and folders to the disk, so that a power failure can't take them. Skips those that no longer exist. */
export async function flushFiles(paths: readonly string[]): Promise<void> {
  if (process.platform === 'linux' && paths.length >= many && (await flushDisks(paths))) return
  await inParallel(paths, atOnce, flush)
}

/**
 * Returns a function that flushes a file together with all others that are waiting for the disk at that time: much
 * faster than each by itself.
 */
export function sharedFlush(): (path: string) => Promise<void> {
  let waiting: string[] = []
  let last: Promise<void> = Promise.resolve()
  let next: Promise<void> | undefined
  return (path) => {
    waiting.push(path)
    next ??= last = last
      .catch(() => {}) // told to those who waited for it
      .then(() => {
        const paths = waiting
        waiting = []
        next = undefined
        return flushFiles(paths)
      })
    return next
  }
}

/** Returns false if the system doesn't have the command. */
async function flushDisks(paths: readonly string[]): Promise<boolean> {
  const disks = new Map<number, string>()
  await inParallel(paths, atOnce, async (path) => {
    const found = await stat(path).catch(() => undefined)
    if (found) disks.set(found.dev, path)
  })
  return promisify(execFile)('sync', ['-f', ...disks.values()]).then(
    () => true,
    () => false,
  )
}

async function flush(path: string): Promise<void> {
  const handle = await open(path, process.platform === 'win32' ? 'r+' : 'r').catch(() => undefined)
  if (!handle) return // deleted, or a folder on Windows, which can't be flushed
  try {
    await handle.sync()
  } catch (error) {
    // Some network disks can't flush folders.
    if (!['EINVAL', 'ENOTSUP'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
  } finally {
    await handle.close()
  }
}
