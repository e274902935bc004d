import { textOf } from '../../../models/request/messageContent'
import { onlyAsks } from '../../../../shared/goals/onlyAsks'
import { isWantedCode } from '../../classify/wantedText'
import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'
import { givesAdvice } from './givesAdvice'
import type { Objection } from './objections'
import { finishPlan } from './planProgress'
import type { Work } from './Work'

/** So often in a row a model may want to end its work before it has done what it was told. */
const mostReminders = 2

/** Tells the user why the work goes on, unless the model keeps to its word instead of working. */
export function sendBack(state: LoopState, { notice, once }: Objection, { stream }: LoopRun): LoopState {
  if (notice) stream.emitOperation(notice)
  const reminders = state.reminders + 1
  const said = once ? [...state.said, once] : state.said
  return { ...state, reminders, said, ...(reminders > mostReminders && { end: 'unfinished' }) }
}

/** Ends the work as done, where anything was done: a model that stands by its word has to have something behind it. */
export function accept(state: LoopState, work: Work, { plan, stream }: LoopRun, tool = ''): LoopState {
  const { records, deeds, isDeclined, goal, hasWritten, mayEndInWords } = work
  const needed = state.said.includes('claims') ? deeds : records.filter(({ success }) => success)
  const isUndone = needed.length === 0 || isDeclined || (deeds.length === 0 && keepsToAdvice(state))
  const isAnswered = hasWritten || mayEndInWords || onlyAsks(goal) || showsWantedCode(state, goal)
  if (isUndone && !isAnswered) return { ...state, end: 'unfinished' }
  const unmarked = finishPlan(plan)
  const all = `${plan.length}/${plan.length}`
  const notice = tool
    ? `✅ ${tool}：自动补齐 ${unmarked} 个未标记步骤（${all}）`
    : `✅ AI 自评通过，${unmarked} 个未标记步骤已同步为完成（${all}）`
  if (unmarked > 0 && plan.length > 1) stream.emitOperation(notice)
  return { ...state, end: 'completed' }
}

function showsWantedCode({ messages }: LoopState, goal: string): boolean {
  return messages.some((message) => message.role === 'assistant' && isWantedCode(goal, textOf(message)))
}

/** It was told that advice is no deed. */
function keepsToAdvice({ said, messages }: LoopState): boolean {
  const answer = messages.findLast(({ role }) => role === 'assistant')
  return said.includes('advice') && answer !== undefined && givesAdvice(textOf(answer))
}
