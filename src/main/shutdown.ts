import { writeStartupLog } from './base/program/startupLog'
import { TIMED_OUT, withTimeout } from './base/processes/withTimeout'

const longestStep = 3000

/** Runs the steps one after another. A step that fails or takes too long is logged, and the next one begins. */
export async function endAll(steps: Record<string, () => unknown>): Promise<void> {
  for (const [name, end] of Object.entries(steps)) {
    try {
      const outcome = await withTimeout(end(), longestStep)
      if (outcome === TIMED_OUT) writeStartupLog(`SHUTDOWN ${name}`, 'took too long')
    } catch (error) {
      writeStartupLog(`SHUTDOWN ${name}`, error)
    }
  }
}
