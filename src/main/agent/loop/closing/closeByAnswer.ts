import { CLOSING_TOOLS } from '../../../tools/registry/toolNames'
import { readWrittenClosing } from '../../answers/writtenClosing'
import {
  answerIsEmpty,
  callBrokeOff,
  changesMissed,
  goOnWriting,
  howDoesItEnd,
} from '../../prompts/closingMessages'
import { closingRecord } from '../../work/declaration'
import { actionsOf } from '../../work/evidence'
import type { ModelAnswer } from '../askModel'
import type { LoopRun } from '../LoopRun'
import { type LoopState, withMessage } from '../LoopState'
import { tellMissedChanges } from './tellMissedChanges'

const maxContinuations = 8
/** So often in a row an answer may be empty, or end in a call that can't be read. */
const maxUnreadable = 2

/** Ends the turn after an answer without calls, unless the model has to be asked how it ends. */
export function closeByAnswer(
  before: LoopState,
  { text, isCutOff, hasBrokenCall }: ModelAnswer,
  run: LoopRun,
): LoopState {
  if (before.awaitsClosing && !hasBrokenCall) return takeReply(before, text)
  const state = text.trim() ? withMessage(before, { role: 'assistant', content: text }) : before
  if (isCutOff && text.trim() && !hasBrokenCall && state.continuations < maxContinuations)
    return { ...withOrder(state, goOnWriting), continuations: state.continuations + 1, idleRounds: 0 }
  if (hasBrokenCall || !text.trim()) return askAgain(state, hasBrokenCall, run)

  const { missed, state: told } = tellMissedChanges({ ...state, continuations: 0 }, run)
  const isQuestionDue = !told.told.includes(howDoesItEnd) && lacksClosing(told, run)
  if (missed.length === 0 && !isQuestionDue) return { ...told, isClosed: true }
  const orders = [missed.length > 0 && changesMissed(missed), isQuestionDue && howDoesItEnd]
  return {
    ...withOrder(told, orders.filter(Boolean).join('\n\n')),
    ...(isQuestionDue && { told: [...told.told, howDoesItEnd] }),
    awaitsClosing: missed.length === 0,
  }
}

const withOrder = (state: LoopState, content: string) => withMessage(state, { role: 'user', content })

/** The answer before the question stays the answer. */
function takeReply(state: LoopState, text: string): LoopState {
  const closing = readWrittenClosing(text)
  const records = closing ? [...state.records, closingRecord(closing)] : state.records
  const replied = text.trim()
    ? withMessage(state, { role: 'assistant', content: text, isAside: true })
    : state
  return { ...replied, records, awaitsClosing: false, isClosed: true }
}

/** Whether the model has done something since it last closed its work, or has closed nothing yet in this run. */
function lacksClosing(state: LoopState, { task }: LoopRun): boolean {
  // A model that was sent back and changes nothing stands by what it declared before.
  const before = task.executeRetryCount > 0 ? task.toolExecutions : []
  const records = [...before, ...state.records]
  const at = records.findLastIndex(({ name }) => CLOSING_TOOLS.has(name))
  return actionsOf(records.slice(at + 1)).length > 0 || (at < 0 && !task.mayEndInWords)
}

function askAgain(before: LoopState, hasBrokenCall: boolean, { stream }: LoopRun): LoopState {
  const unreadable = before.unreadable + 1
  const state = { ...before, unreadable, awaitsClosing: false, continuations: 0 }
  if (unreadable > maxUnreadable) {
    if (state.records.length === 0 && !hasBrokenCall) throw new Error('模型没有给出回答')
    return { ...state, stop: hasBrokenCall ? '模型的操作没有写完整' : '模型没有给出回答' }
  }
  stream.emitOperation(hasBrokenCall ? '⚠️ 模型的操作没有写完整，因此没有执行' : '⚠️ 模型没有给出回答')
  return withOrder(state, hasBrokenCall ? callBrokeOff : answerIsEmpty)
}
