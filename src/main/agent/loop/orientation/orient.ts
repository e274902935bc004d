import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'
import { askForFolders } from './askForFolders'
import { explainJsonError } from './explainJsonError'

/** Before a request: asks the user for folders that the work needs, and shows where a JSON file is broken. */
export async function orient(state: LoopState, run: LoopRun): Promise<LoopState> {
  if (state.continuations > 0) return state // a text that was cut off goes on first
  return explainJsonError(await askForFolders(state, run), run)
}

/** The run with the folders that the user has chosen or opened meanwhile. */
export function withOpenFolders(
  run: LoopRun,
  { askedFolders, workspacePath: chosen }: Pick<LoopState, 'askedFolders' | 'workspacePath'>,
): LoopRun {
  const { allowedPaths, workspacePath } = run.task
  const opened = askedFolders.flatMap(({ path, isOpen }) =>
    isOpen && !allowedPaths.includes(path) ? [path] : [],
  )
  if (opened.length === 0 && (workspacePath || !chosen)) return run
  const folders = { workspacePath: workspacePath || chosen, allowedPaths: [...allowedPaths, ...opened] }
  return { ...run, task: { ...run.task, ...folders } }
}
