import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import type { Refusal } from '../guards/Guard'
import { type CallEnvironment, readOnlyFlag, type PreparedCall, sendCall } from '../PreparedCall'
import { missedChange } from './missedChange'

export interface CallReport {
  /** The result for the model. */
  answer: string
  /** The part of the answer that the user has typed. */
  said?: string
  /** Whether the call has succeeded. */
  success: boolean
  /** Undefined for a refused call that wouldn't have changed anything. */
  record?: ToolExecutionRecord
}

/**
 * Returns the result of a refused call and sends it to the page. The change counts as missed, unless the user has
 * refused it.
 */
export function reportRefusal(call: PreparedCall, refusal: Refusal, env: CallEnvironment): CallReport {
  const { answer, status, notice, isDeclined, unanswered, said } = refusal
  if (notice) env.stream.emitOperation(notice)
  sendCall(call, env, { result: answer, status })
  const { name, args, isWhole } = call
  const record = { name, args, result: answer, success: false, duration: 0, timestamp: Date.now() }
  if (isDeclined) {
    const declined = { ...record, ...readOnlyFlag(call), isDeclined, ...(unanswered && { unanswered }) }
    return { answer, success: false, record: declined }
  }
  if (status === 'user_modified') return { answer, said, success: false }
  const missed = missedChange({ ...call, hasRun: false })
  if (!missed || (isWhole && !missed.files)) return { answer, success: false }
  // Only for an incomplete call is the target file certain.
  return { answer, success: false, record: { ...record, missed: isWhole ? {} : missed } }
}

/** The refusal for calls after one that the user has skipped. */
export const notStarted: Refusal = {
  kind: 'refuse',
  status: 'skipped-by-user',
  answer: '⏭️ 没有执行：用户跳过了排在它前面的操作。仍然需要它时，请重新调用。',
}
