import { AsyncLocalStorage } from 'node:async_hooks'

/** What the rooms that know no tasks may ask of the one that they work for. */
export interface TaskContext {
  taskId: string
  /** Fires when this task or one around it is stopped. */
  signal: AbortSignal
}

const storage = new AsyncLocalStorage<TaskContext>()

/** All that `work` starts, however deep, finds the task by `currentTask()`. */
export function enterTask<Result>(task: TaskContext, work: () => Result): Result {
  return storage.run(task, work)
}

/** The task that the running code belongs to. */
export function currentTask(): TaskContext | undefined {
  return storage.getStore()
}
