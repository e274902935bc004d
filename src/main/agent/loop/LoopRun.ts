import type { NodeContext } from '../task/nodes'
import { runningTask, saveCheckpoint } from '../task/runningTasks'
import { storedExecution } from '../task/checkpoint/checkpointRecord'
import type { AgentState } from '../task/state/AgentState'
import type { LoopState } from './LoopState'

/** What a run of the loop works with. */
export interface LoopRun extends NodeContext {
  /** The task as it stood before the run. */
  task: AgentState
  /** What the model is told of the task, beside the standing rules. */
  brief: string
  /** Files of the images that the model has seen. */
  shownImages: Set<string>
  /** The page hears of changed files while the work goes on. */
  tellings: Promise<void>[]
}

/** What has been done must not be done again after a crash: it is stored at once. */
export function keep(state: LoopState, { task }: LoopRun): LoopState {
  const running = runningTask(task.taskId)
  if (running) running.calls = state.records
  saveCheckpoint({
    taskId: task.taskId,
    messages: [...state.earlier, ...state.messages],
    toolExecutions: state.records.map(storedExecution),
    tokenUsage: state.tokenUsage,
    iteration: state.round,
  })
  return state
}
