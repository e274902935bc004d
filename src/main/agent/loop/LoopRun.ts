import type { NodeContext } from '../task/nodes'
import { runningTask, saveCheckpoint } from '../task/runningTasks'
import { storedExecution } from '../task/checkpoint/checkpointRecord'
import type { AgentState } from '../task/state/AgentState'
import type { LoopState } from './LoopState'

/** What a run of the loop works with. */
export interface LoopRun extends NodeContext {
  /** The task as it stood before the run. */
  task: AgentState
  /** The page hears of changed files while the work goes on. */
  tellings: Promise<void>[]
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

/** What has been done must not be done again after a crash: it is stored at once. */
export function keep(state: LoopState, run: LoopRun): LoopState {
  const { task } = withOpenFolders(run, state)
  const running = runningTask(task.taskId)
  if (running) running.calls = state.records
  running?.turn?.save([...state.earlier, ...state.messages])
  saveCheckpoint({
    taskId: task.taskId,
    workspacePath: task.workspacePath,
    allowedPaths: task.allowedPaths,
    toolExecutions: state.records.map(storedExecution),
    tokenUsage: state.tokenUsage,
    iteration: state.round,
  })
  return state
}
