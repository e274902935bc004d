import type { Unsubscribe } from '../../../shared/result'
import { pageTaskId } from '../../base/program/taskContext'
import type { TaskPage } from './taskPage'

/** A task that a page started, from its first step to its answer. */
interface RunningTask {
  taskId: string
  page: TaskPage
  cancel(): void
  /** Only tasks of several roles can wait between two of them. */
  pause?(): void
  resume?(): void
  /** Settles when the task has answered. */
  ended: Promise<unknown>
}

const running = new Map<string, RunningTask>()

export function addRunningTask(task: RunningTask): Unsubscribe {
  running.set(task.taskId, task)
  return () => void running.delete(task.taskId)
}

export function runningTask(taskId: string): RunningTask | undefined {
  return running.get(taskId)
}

export function runningTasks(): RunningTask[] {
  return [...running.values()]
}

/** Where the events of a task belong, also of one that runs inside another. */
export function pageOf(taskId: string): TaskPage | undefined {
  return running.get(pageTaskId(taskId))?.page
}
