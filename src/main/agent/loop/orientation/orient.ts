import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'
import { askForFolders } from './askForFolders'
import { explainJsonError } from './explainJsonError'

/** Before a request: asks the user for folders that the work needs, and shows where a JSON file is broken. */
export async function orient(state: LoopState, run: LoopRun): Promise<LoopState> {
  if (state.continuations > 0) return state // a text that was cut off goes on first
  return explainJsonError(await askForFolders(state, run), run)
}

/** The run with the folders that the user has opened meanwhile. */
export function withOpenFolders(run: LoopRun, { askedFolders }: LoopState): LoopRun {
  const { allowedPaths } = run.task
  const opened = askedFolders.flatMap(({ path, isOpen }) =>
    isOpen && !allowedPaths.includes(path) ? [path] : [],
  )
  return opened.length === 0
    ? run
    : { ...run, task: { ...run.task, allowedPaths: [...allowedPaths, ...opened] } }
}
