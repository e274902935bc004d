import { FAILED_TEXT, type TaskResult } from '../../../shared/agent/taskResult'
import { noUsage, type TokenUsage } from '../../../shared/agent/usage'
import { hasSucceeded, type TurnEnding } from '../../../shared/agent/ending'
import type { GeneratedFile } from '../../../shared/agent/work'
import type { StreamingManager } from './stream/StreamingManager'

const cancelledText = '任务已被取消'

type TaskEnd =
  /**
   * `answer` is the model's answer, if `result` contains more than that. `files` and `tokenUsage` are set if they
   * contain more than the stream has counted.
   */
  | {
      kind: 'ended'
      ending: TurnEnding
      result: string
      answer?: string
      files?: GeneratedFile[]
      tokenUsage?: TokenUsage
      hasChangedNothing?: boolean
    }
  /** `cause` explains the error to the user; undefined if it was already shown. */
  | { kind: 'error'; cause?: string }
  | { kind: 'cancelled' }

/**
 * Determines how a task ended. Only the first end counts. The page gets it once, unless a node has already sent it, and
 * gets no further events after an error or a stop.
 */
export class TaskOutcome {
  private end?: TaskEnd

  constructor(
    private readonly stream: StreamingManager,
    /** The files written so far, which still exist after a stop or an error. */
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

  /** Reports the task as cancelled. If it has already ended, only suppresses further events. */
  cancel(): void {
    if (this.end || this.stream.hasEnded) this.stream.silence()
    else this.report({ kind: 'cancelled' })
  }

  /** Returns the result of the task. `counted` is the token usage that the pipeline has counted. */
  result(counted: TokenUsage = noUsage): TaskResult {
    const end = this.end ?? { kind: 'error' }
    const streamed = this.stream.getAccumulatedTokenUsage()
    const tokenUsage = streamed && streamed.total > counted.total ? streamed : counted
    if (end.kind === 'error') return { success: false, result: FAILED_TEXT, error: FAILED_TEXT, tokenUsage }
    if (end.kind === 'cancelled') return { success: false, result: cancelledText, tokenUsage }
    const { ending, result, answer } = end
    return { success: hasSucceeded(ending), ending, result, answer, tokenUsage }
  }

  /** The status is sent first, because the page treats a task that completes without a status as successful. */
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
      const { ending, result, answer, files = [], tokenUsage, hasChangedNothing } = end
      stream.emitStatus(hasSucceeded(ending) ? 'completed' : 'error')
      stream.emitComplete({ ending, result, answer, files, tokenUsage, hasChangedNothing })
    }
  }
}
