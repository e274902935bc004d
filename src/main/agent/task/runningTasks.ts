import { currentTask, enterTask } from '../../base/program/taskContext'
import type { CheckpointPart } from './checkpoint/checkpointRecord'
import { Task, type TaskParts } from './Task'

/** Every running task, those inside others too, from its first step to its answer. */
const running = new Map<string, Task>()

/** Begins a task, inside the one that the running code belongs to if there is one, and lets it work. */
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
    task.handOver()
    parent?.signal.removeEventListener('abort', stop)
  }
}

/** Without an id, the task that the running code belongs to. */
export function runningTask(taskId = currentTask()?.taskId): Task | undefined {
  return taskId === undefined ? undefined : running.get(taskId)
}

export function runningTasks(): Task[] {
  return [...running.values()]
}

/** What the page calls one task: it and those inside it, the latest first. */
export function tasksOfPage(pageTaskId: string): Task[] {
  return [...running.values()].filter((task) => task.pageTaskId === pageTaskId).reverse()
}

/** The id under which the page knows a running task: that of the outermost task around it. */
export function pageTaskId(taskId: string): string {
  return running.get(taskId)?.pageTaskId ?? taskId
}

export function pageOf(taskId: string): Task['page'] {
  return running.get(taskId)?.page
}

/** Keeps the function that ends the step which the task is carrying out; without one no step runs any more. */
export function registerStepAbort(taskId: string, abort?: () => void): void {
  const task = running.get(taskId)
  if (!task) return
  task.abortStep = abort
  task.stream.emit('skippable', { canSkip: abort !== undefined })
}

/** Ends the running step of the task or of one inside it. False when there was none. */
export function triggerStepAbort(taskId: string): boolean {
  const steps = tasksOfPage(taskId).flatMap(({ abortStep }) => abortStep ?? [])
  for (const abort of steps) abort()
  return steps.length > 0
}

/** Answers a question of the task or of one inside it. False when no such question waits. */
export function answerDecision(taskId: string, text: string, index?: number, promptId?: string): boolean {
  return tasksOfPage(taskId).some(({ decisionMgr }) => decisionMgr.answer(text, index, promptId))
}

/** Stores what is needed to go on with the task after a crash. */
export function saveCheckpoint(part: CheckpointPart): void {
  running.get(part.taskId)?.checkpoint.save(part)
}
