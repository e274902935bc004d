import { writeStartupLog } from './base/program/startupLog'
import { late, withinTime } from './base/program/withinTime'

const longestStep = 3000

/** Ends what the program runs, one after the other, each within its time. */
export async function endAll(steps: Record<string, () => unknown>): Promise<void> {
  for (const [name, end] of Object.entries(steps)) {
    try {
      const outcome = await withinTime(end(), longestStep)
      if (outcome === late) writeStartupLog(`SHUTDOWN ${name}`, 'took too long')
    } catch (error) {
      writeStartupLog(`SHUTDOWN ${name}`, error)
    }
  }
}
