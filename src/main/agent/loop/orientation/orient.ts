import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'
import { explainJsonError } from './explainJsonError'
import { healProjectRoot } from './healProjectRoot'

/** Before a request: brings the work to the right place, and shows where a file is broken. */
export async function orient(state: LoopState, run: LoopRun): Promise<LoopState> {
  if (state.continuations > 0) return state // a text that was cut off goes on first
  return explainJsonError(await healProjectRoot(state, run), run)
}

/** The run with the folder into which its work has moved. */
export function atItsPlace(run: LoopRun, { orientation }: LoopState): LoopRun {
  const { projectRoot } = orientation
  const { allowedPaths } = run.task
  if (!projectRoot || allowedPaths.includes(projectRoot)) return run
  return { ...run, task: { ...run.task, allowedPaths: [...allowedPaths, projectRoot] } }
}
