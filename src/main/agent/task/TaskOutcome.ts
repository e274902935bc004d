import { FAILED_TEXT, type TaskResult } from '../../../shared/agent/taskResult'
import { noUsage, type TokenUsage } from '../../../shared/agent/usage'
import { hasSucceeded, type TurnEnding } from '../../../shared/agent/ending'
import type { GeneratedFile } from '../../../shared/agent/work'
import type { StreamingManager } from './stream/StreamingManager'

/** What the work itself adds up to. */
export type TaskWork = Pick<TaskResult, 'steps' | 'tokenUsage'>

const cancelledText = '任务已被取消'

type TaskEnd =
  /**
   * `answer`: what the model has said, where the result tells more. `files` and `tokenUsage`: where they are more than
   * the stream has counted.
   */
  | {
      kind: 'ended'
      ending: TurnEnding
      result: string
      answer?: string
      files?: GeneratedFile[]
      tokenUsage?: TokenUsage
    }
  /** `cause` tells the user what went wrong, unless that has been told. */
  | { kind: 'error'; cause?: string }
  | { kind: 'cancelled' }

/**
 * How a task ended. The first end holds: the page hears of it once, unless a node has told it already,
 * and after an error or a stop it hears nothing more.
 */
export class TaskOutcome {
  private end?: TaskEnd

  constructor(
    private readonly stream: StreamingManager,
    /** What has been made by the time of a stop or failure is there all the same. */
    private readonly filesSoFar: () => GeneratedFile[] = () => [],
  ) {}

  get isKnown(): boolean {
    return this.end !== undefined
  }

  report(end: TaskEnd): void {
    if (this.end) return
    this.end = end
    if (!this.stream.hasEnded) this.send(end)
    if (end.kind === 'error' || end.kind === 'cancelled') this.stream.silence()
  }

  /** A stop comes too late for a task whose end is out; it only silences what follows. */
  cancel(): void {
    if (this.end || this.stream.hasEnded) this.stream.silence()
    else this.report({ kind: 'cancelled' })
  }

  result(work: TaskWork = { steps: [], tokenUsage: noUsage }): TaskResult {
    const { steps, tokenUsage: counted } = work
    const end = this.end ?? { kind: 'error' }
    const streamed = this.stream.getAccumulatedTokenUsage()
    const tokenUsage = streamed && streamed.total > counted.total ? streamed : counted
    if (end.kind === 'error')
      return { success: false, result: FAILED_TEXT, error: FAILED_TEXT, steps, tokenUsage }
    if (end.kind === 'cancelled') return { success: false, result: cancelledText, steps, tokenUsage }
    const { ending, result, answer } = end
    return { success: hasSucceeded(ending), ending, result, answer, steps, tokenUsage }
  }

  /** The status goes first: the page takes a task that is complete without one as completed. */
  private send(end: TaskEnd): void {
    const { stream } = this
    if (end.kind === 'error') {
      if (end.cause) stream.emitOperation(end.cause)
      stream.emitError(FAILED_TEXT)
      stream.emitStatus('error')
      stream.emitComplete({ result: FAILED_TEXT, files: this.filesSoFar() })
    } else if (end.kind === 'cancelled') {
      stream.emitStatus('cancelled')
      stream.emitComplete({ result: cancelledText, files: this.filesSoFar() })
    } else {
      const { ending, result, answer, files = [], tokenUsage } = end
      stream.emitStatus(hasSucceeded(ending) ? 'completed' : 'error')
      stream.emitComplete({ ending, result, answer, files, tokenUsage })
    }
  }
}
