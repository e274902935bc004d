import { endsInOpenTasks } from '../../answers/evalSignal'
import { onlyAsks } from '../../../../shared/goals/onlyAsks'
import { isWantedText } from '../../classify/wantedText'
import { judgeEvaluation } from '../evaluation/judgeEvaluation'
import type { LoopRun } from '../LoopRun'
import type { HeardAnswer } from '../hearAnswer'
import { type LoopState, withMessage } from '../LoopState'
import { accept, sendBack } from './judgeClosing'
import { brokenCall, objectionTo, tooLong } from './objections'
import { workOf } from './Work'

const maxContinuations = 8

/** An answer without calls closes the work, unless something speaks against it. */
export async function closeByAnswer(
  before: LoopState,
  { text, signal, nextStep, isCutOff, hasBrokenCall }: HeardAnswer,
  run: LoopRun,
): Promise<LoopState> {
  const answered = text.trim() ? withMessage(before, { role: 'assistant', content: text }) : before
  if (isCutOff && text.trim() && !hasBrokenCall && answered.continuations < maxContinuations)
    return goOn(answered)
  const hasWritten = answered.hasWritten || answered.continuations > 0 || isWantedText(run.task.goal, text)
  const state = { ...answered, hasWritten, continuations: 0 }
  const work = workOf(state, run)
  if (nextStep && run.plan.some(({ status }) => status !== 'done'))
    return withMessage(state, { role: 'user', content: nextStep })
  const evaluatesItself = signal.source === 'protocol' || endsInOpenTasks(text)
  if (evaluatesItself && !isCutOff && !onlyAsks(work.goal))
    return judgeEvaluation(state, text, signal, work, run)
  const objection = hasBrokenCall ? brokenCall : isCutOff ? tooLong : objectionTo({ text }, work, state.said)
  if (!objection) return accept(state, work, run)
  const next = sendBack(state, objection, run)
  if (next.end && !text.trim()) throw new Error('模型没有给出回答')
  return withMessage(next, { role: 'user', content: objection.order })
}

function goOn(state: LoopState): LoopState {
  const order = withMessage(state, { role: 'user', content: tooLong.order })
  return { ...order, continuations: state.continuations + 1 }
}
