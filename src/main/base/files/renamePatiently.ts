import { rename } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'

/** Renames a file or folder. On Windows, a virus scanner or a reader may hold it for a moment, so it tries again. */
export async function renamePatiently(from: string, to: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to)
    } catch (error) {
      const held = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
      if (process.platform !== 'win32' || !held || attempt === 10) throw error
      await wait(attempt * 20)
    }
  }
}
