import type { ModelAnswer } from '../askModel'
import { keep, type LoopRun } from '../LoopRun'
import { type LoopState, withMessage } from '../LoopState'
import { hasOnlyFailed, insist, objectionToWork } from './judgeClosing'
import { brokenCall, tooLong } from './objections'

const maxContinuations = 8

/** An answer without calls closes the work, unless something speaks against it. */
export function closeByAnswer(
  before: LoopState,
  { text, isCutOff, hasBrokenCall }: ModelAnswer,
  run: LoopRun,
): LoopState {
  const said = text.trim() ? withMessage(before, { role: 'assistant', content: text }) : before
  if (isCutOff && text.trim() && !hasBrokenCall && said.continuations < maxContinuations)
    return keep(goOn(said), run)
  const state = { ...said, hasWritten: said.hasWritten || said.continuations > 0, continuations: 0 }
  const objection = hasBrokenCall ? brokenCall : isCutOff ? tooLong : objectionToWork(state, text, run)
  if (!objection) return { ...state, end: hasOnlyFailed(state, run) ? 'unfinished' : 'completed' }
  const judged = insist(state, objection, run)
  return judged.end ? judged : keep(withMessage(judged, { role: 'user', content: objection.order }), run)
}

function goOn(state: LoopState): LoopState {
  const order = withMessage(state, { role: 'user', content: tooLong.order })
  return { ...order, continuations: state.continuations + 1 }
}
