import type { NodeContext } from '../task/nodes'
import { runningTask } from '../task/runningTasks'
import type { AgentState } from '../task/state/AgentState'
import type { LoopState } from './LoopState'

/** The services and the task for one run of the loop. */
export interface LoopRun extends NodeContext {
  /** The state of the task before the run. */
  task: AgentState
  /** Pending notifications of the page about changed files. */
  pendingUpdates: Promise<void>[]
}

/** Returns the run with the folders that the user has chosen or allowed in the meantime. */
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

/** Saves the state immediately, so that nothing is repeated after a crash. */
export function saveProgress(state: LoopState, run: LoopRun): LoopState {
  const { taskId, workspacePath, allowedPaths } = withOpenFolders(run, state).task
  const task = runningTask(taskId)
  if (!task) return state
  task.calls = state.records
  task.turn?.save([...state.earlier, ...state.messages])
  task.checkpoint.save({ workspacePath, allowedPaths })
  return state
}
