import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import type { Refusal } from '../guards/Guard'
import { type CallSurroundings, lookOf, type PreparedCall, tellCall } from '../PreparedCall'
import { missedChange } from './missedChange'

export interface CallAnswer {
  /** What the model is told. */
  answer: string
  /** Whether the model has what it wanted. */
  success: boolean
  /** Absent for a call that did nothing and had nothing to do. */
  record?: ToolExecutionRecord
}

/** Tells page and model why a call has not run. What it was to change is still to be done, unless the user refused it. */
export function answerRefusal(call: PreparedCall, refusal: Refusal, around: CallSurroundings): CallAnswer {
  const { answer, status, notice } = refusal
  if (notice) around.stream.emitOperation(notice)
  tellCall(call, around, { result: answer, status })
  const { name, args, isWhole } = call
  const record = { name, args, result: answer, success: false, duration: 0, timestamp: Date.now() }
  if (status === 'rejected' || status === 'skipped_by_user')
    return { answer, success: false, record: { ...record, ...lookOf(call), isDeclined: true } }
  const missed = status === 'user_modified' ? undefined : missedChange({ ...call, hasRun: false })
  if (!missed || (isWhole && !missed.files)) return { answer, success: false }
  // Only what broke off has to be written to the very same file.
  return { answer, success: false, record: { ...record, missed: isWhole ? {} : missed } }
}

/** The calls behind one that the user skipped. */
export const notBegun: Refusal = {
  kind: 'refuse',
  status: 'skipped-by-user',
  answer: '⏭️ 没有执行：用户跳过了排在它前面的操作。仍然需要它时，请重新调用。',
}
