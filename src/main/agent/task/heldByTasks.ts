import type { Unsubscribe } from '../../../shared/result'
import { pageTaskId } from '../../base/program/taskContext'

/** What running tasks hold ready for their page, which knows only the outermost one. */
export class HeldByTasks<Thing> {
  private readonly held = new Set<{ taskId: string; thing: Thing }>()

  hold(taskId: string, thing: Thing): Unsubscribe {
    const entry = { taskId, thing }
    this.held.add(entry)
    return () => void this.held.delete(entry)
  }

  /** Of the task and of those that run inside it, the newest first. */
  of(taskId: string): Thing[] {
    return [...this.held]
      .filter((entry) => entry.taskId === taskId || pageTaskId(entry.taskId) === taskId)
      .map(({ thing }) => thing)
      .reverse()
  }
}
