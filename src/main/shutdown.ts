import { writeStartupLog } from './system/startupLog'

const longestStep = 3000

/** Ends what the program runs, one after the other, each within its time. */
export async function endAll(steps: Record<string, () => unknown>): Promise<void> {
  for (const [name, end] of Object.entries(steps)) {
    const late = new Promise((resolve) => setTimeout(resolve, longestStep, 'late'))
    try {
      if ((await Promise.race([end(), late])) === 'late') writeStartupLog(`SHUTDOWN ${name}`, 'took too long')
    } catch (error) {
      writeStartupLog(`SHUTDOWN ${name}`, error)
    }
  }
}
