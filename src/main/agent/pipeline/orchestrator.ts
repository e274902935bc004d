/*
 * Carries a task from its slot to its result and turns a stop, a timeout or a failure into an end
 * of that task. executeTaskWithSettle wraps executeTask with a slot, executeTask sets up the
 * timer, the stream and the task context, and run waits for carryOut. The abort controller, the
 * decision manager and the current task id are shared by successive tasks, so each run must leave
 * them fit for the next one.
 */
import type { AgentStep } from '../../../shared/agent/events'
import type { TaskResult } from '../../../shared/agent/requests'
import { noUsage, type TokenUsage } from '../../../shared/agent/usage'
import { messageOf } from '../../../shared/result'
import type { LLMProvider } from '../../models/request/types'
import { currentTask, runInTask } from '../../base/program/taskContext'
import { HumanDecisionManager, registerDecisions } from '../task/decisions'
import type { TaskRunOptions } from '../task/options'
import { StreamingManager } from '../task/stream'
import type { TaskToolRegistry } from '../task/registryView'
import { carryOut } from './carryOut'
import { TaskEnding } from '../task/ending'
import { explainFailure, reportOfFailure } from '../task/failure'
import type { EngineServices, TaskRun } from './task'
import { untilStopped } from '../task/untilStopped'

const usualTimeoutMs = 1_800_000
/**
 * The largest delay that setTimeout takes, 2^31 - 1 ms or nearly 25 days. Node replaces a longer
 * one with 1 ms, which would end the task at once.
 */
const longestTimer = 2_147_483_647
/** So long a stopped task waits for a node that doesn't hear of the stop. */
const deafNodeMs = 15_000

/** Runs tasks, one at a time, and tells each one's end as it was. */
export class TaskGraphOrchestrator {
  readonly stream = new StreamingManager()
  /**
   * Must stay below stream, because field initializers run from top to bottom.
   */
  readonly decisionMgr = new HumanDecisionManager(this.stream)
  private stop = new AbortController()
  private taskId = ''

  constructor(
    private readonly llmProvider: LLMProvider,
    private readonly toolRegistry: TaskToolRegistry,
    private readonly services: EngineServices,
  ) {}

  get currentTaskId(): string {
    return this.taskId
  }

  /** Fires when the task is stopped. */
  get signal(): AbortSignal {
    return this.stop.signal
  }

  cancel(): void {
    this.stop.abort()
  }

  /** Runs a task in a slot of its own. Throws when there is no slot. */
  async executeTaskWithSettle(
    taskId: string,
    goal: string,
    options: TaskRunOptions = {},
    checkpoint?: unknown,
    stream = this.stream,
  ): Promise<TaskResult> {
    // A task stopped beforehand takes no slot. executeTask still runs, to tell the end and to
    // replace the aborted controller.
    if (this.signal.aborted) return this.executeTask(taskId, goal, options, checkpoint, stream)
    const { slots } = this.services
    const before = this.taskId
    const slot = slots.acquire(taskId)
    // Stands before the try, so an error thrown here skips settle and release.
    await untilStopped(slot, this.signal)
    this.taskId = taskId
    try {
      return await this.executeTask(taskId, goal, options, checkpoint, stream)
    } finally {
      // After a stop the slot may still be pending. Waiting for its outcome ensures that a slot
      // granted late is released too.
      const isHeld = await slot.then(
        () => true,
        () => false, // refused after the stop
      )
      if (isHeld) {
        // A failed settle is only logged, so that the release below still happens.
        await slots.settle(taskId, goal).catch((error: unknown) => {
          console.warn(`[settleAgentTask] 失败 taskId=${taskId}: ${messageOf(error)}`)
        })
        await slots.release(taskId)
      }
      this.taskId = before
    }
  }

  /** Never fails: whatever goes wrong is the task's end. */
  async executeTask(
    taskId: string,
    goal: string,
    options: TaskRunOptions = {},
    checkpoint?: unknown,
    stream = this.stream,
  ): Promise<TaskResult> {
    stream.resetAccumulatedTokenUsage()
    stream.setTaskId(taskId)
    this.decisionMgr.setStream(stream)
    const ending = new TaskEnding(stream)
    const timeoutMs = taskTimeoutMs()
    const timer = setTimeout(() => {
      // Told before cancel(), because abort listeners run synchronously and the one in run() would
      // otherwise report a plain stop first.
      ending.tell({
        kind: 'error',
        cause: `⏱️ 任务超过了 ${Math.ceil(timeoutMs / 60_000)} 分钟的时间上限，已停止`,
      })
      this.cancel()
    }, timeoutMs)
    const unregister = registerDecisions(taskId, this.decisionMgr)
    const task = { taskId, goal, options, checkpoint, stream, ending }
    try {
      return await runInTask({ taskId, signal: this.signal }, () => this.run(task))
    } finally {
      clearTimeout(timer)
      unregister()
      // An aborted controller can't be reset, so without a new one the next task would end before
      // it began.
      if (this.signal.aborted) this.stop = new AbortController()
    }
  }

  private async run(
    task: Pick<TaskRun, 'taskId' | 'goal' | 'options' | 'checkpoint' | 'stream' | 'ending'>,
  ): Promise<TaskResult> {
    const { ending } = task
    const signal = currentTask()?.signal ?? this.signal
    const outcome: { steps: AgentStep[]; tokenUsage: TokenUsage } = { steps: [], tokenUsage: noUsage }
    // A signal that has already fired calls no new listener, so this case is handled directly and
    // no work starts.
    if (signal.aborted) ending.stop()
    else {
      signal.addEventListener('abort', () => ending.stop(), { once: true })
      const { llmProvider, toolRegistry, services, decisionMgr } = this
      const work = carryOut({ ...task, llmProvider, toolRegistry, services, decisionMgr, signal })
      try {
        // Object.assign ignores undefined, so the empty steps and noUsage remain if the wait
        // yields nothing.
        Object.assign(outcome, await untilStopped(work, signal, deafNodeMs))
      } catch (error) {
        this.fail(task, error)
      }
    }
    return ending.result(outcome.steps, outcome.tokenUsage)
  }

  private fail({ taskId, ending }: Pick<TaskRun, 'taskId' | 'ending'>, error: unknown): void {
    // Once the end is known, a late error can't change it and is neither reported nor told.
    if (ending.isKnown) return console.warn(`[Engine] 任务 ${taskId} 结束后的步骤失败:`, error)
    this.services.reportError(reportOfFailure(taskId, error))
    ending.tell({ kind: 'error', cause: explainFailure(error) })
  }
}

function taskTimeoutMs(): number {
  // An unset or unreadable value becomes NaN, which fails the test below just as 0 and negative
  // numbers do, so the usual 30 minutes apply.
  const wanted = Number(process.env.QUORVEL_TASK_TIMEOUT_MS)
  return wanted > 0 ? Math.min(wanted, longestTimer) : usualTimeoutMs
}
