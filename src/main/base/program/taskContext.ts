import { AsyncLocalStorage } from 'node:async_hooks'

/** The data about the current task that lower layers may use, which know nothing else about tasks. */
export interface TaskContext {
  taskId: string
  conversationId?: string
  /** Aborted when this task or a parent task is stopped. */
  signal: AbortSignal
}

const storage = new AsyncLocalStorage<TaskContext>()

/** Runs `work`. All code that it calls, even asynchronously, gets this task from `currentTask()`. */
export function enterTask<Result>(task: TaskContext, work: () => Result): Result {
  return storage.run(task, work)
}

/** Returns the task that the running code belongs to. */
export function currentTask(): TaskContext | undefined {
  return storage.getStore()
}
