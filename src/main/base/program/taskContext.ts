import { AsyncLocalStorage } from 'node:async_hooks'

export interface TaskContext {
  taskId: string
  /** The task inside which this one was started. */
  parent?: TaskContext
  /** Fires when this task or one around it is stopped. */
  signal: AbortSignal
}

const storage = new AsyncLocalStorage<TaskContext>()
const running = new Map<string, TaskContext>()

/** Runs `work` as part of a task; all that it starts, however deep, finds the task by `currentTask()`. */
export async function runInTask<Result>(
  task: { taskId: string; signal: AbortSignal },
  work: () => Result | Promise<Result>,
): Promise<Result> {
  const around = currentTask()
  const context: TaskContext = {
    taskId: task.taskId,
    parent: around?.taskId === task.taskId ? around.parent : around,
    signal: around ? AbortSignal.any([around.signal, task.signal]) : task.signal,
  }
  const before = running.get(task.taskId)
  running.set(task.taskId, context)
  try {
    return await storage.run(context, work)
  } finally {
    if (before) running.set(task.taskId, before)
    else running.delete(task.taskId)
  }
}

/** The task that the running code belongs to. */
export function currentTask(): TaskContext | undefined {
  return storage.getStore()
}

/** The id under which the page knows a running task: that of the outermost task around it. */
export function pageTaskId(taskId: string): string {
  let task = running.get(taskId)
  while (task?.parent) task = task.parent
  return task?.taskId ?? taskId
}
