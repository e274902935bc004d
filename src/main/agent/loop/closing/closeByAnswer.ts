import { CLOSING_TOOLS } from '../../../tools/registry/toolNames'
import { readWrittenClosing } from '../../answers/writtenClosing'
import {
  answerIsEmpty,
  callIsIncomplete,
  continueAnswer,
  continueInterrupted,
  askHowTurnEnds,
  problemsFound,
} from '../../prompts/closingMessages'
import { closingRecord } from '../../outcome/declaration'
import { actionsOf } from '../../outcome/evidence'
import { lastAnswer } from '../../task/state/dialog'
import type { ModelAnswer } from '../askModel'
import type { LoopRun } from '../LoopRun'
import { type LoopState, withMessage } from '../LoopState'
import { reportProblems } from './reportProblems'

const maxContinuations = 8
/** The number of consecutive answers that may be empty or end in an incomplete call. */
const maxUnreadable = 2

/** Whether the model may continue or repeat an answer that is cut off. */
export const mayAskAgain = ({ continuations, unreadable }: LoopState): boolean =>
  continuations < maxContinuations && unreadable < maxUnreadable

/** Ends the turn after an answer without calls, unless the model must first be asked how the turn ends. */
export async function closeByAnswer(
  before: LoopState,
  answer: ModelAnswer,
  run: LoopRun,
): Promise<LoopState> {
  const { text, cutBy, hasBrokenCall, thinking } = answer
  if (cutBy === 'connection' && !hasBrokenCall)
    return text.trim()
      ? requestRest(before, answer, continueInterrupted)
      : { ...before, unreadable: before.unreadable + 1 } // the same request again
  if (cutBy === 'service') return stopCutAnswer(before, answer)
  if (before.awaitsClosing && !hasBrokenCall) return closeByReply(before, answer)
  if (cutBy && text.trim() && !hasBrokenCall && before.continuations < maxContinuations)
    return requestRest(before, answer, continueAnswer)
  const state = text.trim() ? withMessage(before, { role: 'assistant', content: text, thinking }) : before
  if (hasBrokenCall || !text.trim()) return requestAnswerAgain(state, hasBrokenCall, run)

  const { problems, state: next } = await reportProblems({ ...state, continuations: 0 }, run)
  const isQuestionDue = !next.givenHints.includes(askHowTurnEnds) && lacksClosing(next, run)
  if (problems.length === 0 && !isQuestionDue) return { ...next, isClosed: true }
  const messages = [problems.length > 0 && problemsFound(problems), isQuestionDue && askHowTurnEnds]
  return {
    ...withUserMessage(next, messages.filter(Boolean).join('\n\n')),
    ...(isQuestionDue && { givenHints: [...next.givenHints, askHowTurnEnds] }),
    awaitsClosing: problems.length === 0,
  }
}

const withUserMessage = (state: LoopState, content: string) => withMessage(state, { role: 'user', content })

/** Asks the model to continue an answer that was cut off. */
function requestRest(before: LoopState, { text, thinking }: ModelAnswer, message: string): LoopState {
  const state = withUserMessage(withMessage(before, { role: 'assistant', content: text, thinking }), message)
  return { ...state, continuations: before.continuations + 1, idleRounds: 0 }
}

/** Ends the turn after an answer that the service has cut off: it would do so again. */
function stopCutAnswer(before: LoopState, { text, thinking, cutReason }: ModelAnswer): LoopState {
  const message = { role: 'assistant', content: text, thinking, isBrokenOff: true } as const
  return { ...(text.trim() ? withMessage(before, message) : before), stop: `回答没有写完：${cutReason}` }
}

/** Reads the reply to the question how the turn ends. The previous answer remains the one that the user sees. */
function closeByReply(state: LoopState, { text, thinking }: ModelAnswer): LoopState {
  const isRepeated = text.trim() === lastAnswer(state.messages).trim() // such as a list that the user has asked for
  const closing = isRepeated ? undefined : readWrittenClosing(text)
  const records = closing ? [...state.records, closingRecord(closing)] : state.records
  const replied = text.trim()
    ? withMessage(state, { role: 'assistant', content: text, thinking, isAside: true })
    : state
  return { ...replied, records, awaitsClosing: false, isClosed: true }
}

/** Whether the model has made changes since its last closing call, or hasn't made one in this run. */
function lacksClosing(state: LoopState, { task }: LoopRun): boolean {
  // If the model was sent back because of failed checks and changes nothing, its earlier closing call still counts.
  const before = task.executeRetryCount > 0 ? task.toolExecutions : []
  const records = [...before, ...state.records]
  const at = records.findLastIndex(({ name }) => CLOSING_TOOLS.has(name))
  return actionsOf(records.slice(at + 1)).length > 0 || (at < 0 && !task.mayOnlyAnswer)
}

function requestAnswerAgain(before: LoopState, hasBrokenCall: boolean, { stream }: LoopRun): LoopState {
  const unreadable = before.unreadable + 1
  const state = { ...before, unreadable, awaitsClosing: false, continuations: 0 }
  if (unreadable > maxUnreadable) {
    if (state.records.length === 0 && !hasBrokenCall) throw new Error('模型没有给出回答')
    return { ...state, stop: hasBrokenCall ? '模型的操作没有写完整' : '模型没有给出回答' }
  }
  stream.emitOperation(hasBrokenCall ? '⚠️ 模型的操作没有写完整，因此没有执行' : '⚠️ 模型没有给出回答')
  return withUserMessage(state, hasBrokenCall ? callIsIncomplete : answerIsEmpty)
}
