import type { AgentEventData } from '../../../shared/agent/events'
import { currentTask, enterTask } from '../../base/program/taskContext'
import { Task, type TaskParts } from './Task'

/** All running tasks, including nested ones. */
const running = new Map<string, Task>()

/** Starts a task and runs `work` in it. If the caller already runs inside a task, the new one becomes its child. */
export async function runInTask<Result>(
  parts: Omit<TaskParts, 'parent'>,
  work: (task: Task) => Promise<Result>,
): Promise<Result> {
  const { taskId } = parts
  const parent = runningTask()
  const task = new Task({ ...parts, parent })
  const stop = () => task.cancel()
  if (parent?.signal.aborted) stop()
  parent?.signal.addEventListener('abort', stop)
  running.set(taskId, task)
  const answer = enterTask(task, () => work(task))
  task.ended = answer
  try {
    return await answer
  } finally {
    running.delete(taskId)
    task.passCallsToParent()
    parent?.signal.removeEventListener('abort', stop)
  }
}

/** Returns a running task; without an id, the one that the caller runs in. */
export function runningTask(taskId = currentTask()?.taskId): Task | undefined {
  return taskId === undefined ? undefined : running.get(taskId)
}

export function runningTasks(): Task[] {
  return [...running.values()]
}

/** Returns the tasks that the page shows as one: the outermost task and all nested ones, the latest first. */
export function tasksOfPage(pageTaskId: string): Task[] {
  return [...running.values()].filter((task) => task.pageTaskId === pageTaskId).reverse()
}

/** Returns the id under which the page knows a running task, which is that of its outermost parent. */
export function pageTaskId(taskId: string): string {
  return running.get(taskId)?.pageTaskId ?? taskId
}

/** Registers the function that skips the current step. Without one, the step has ended. */
export function registerStepAbort(
  taskId: string,
  abort?: () => void,
  check?: AgentEventData['skippable']['check'],
): void {
  const task = running.get(taskId)
  if (!task) return
  task.abortStep = abort
  task.stream.emit('skippable', { canSkip: abort !== undefined, ...(check && { check }) })
}

/** Skips the current step of a task or of its nested tasks. Returns false if there is none. */
export function triggerStepAbort(taskId: string): boolean {
  const steps = tasksOfPage(taskId).flatMap(({ abortStep }) => abortStep ?? [])
  for (const abort of steps) abort()
  return steps.length > 0
}

/** Answers a question of a task or of its nested tasks. Returns false if there is no such open question. */
export function answerDecision(taskId: string, text: string, index?: number, promptId?: string): boolean {
  return tasksOfPage(taskId).some(({ decisionMgr }) => decisionMgr.answer(text, index, promptId))
}
