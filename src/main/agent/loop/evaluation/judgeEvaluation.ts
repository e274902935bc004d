import type { EvalSignal } from '../../answers/evalSignal'
import { buildRepeatPrefix, repeatNote, trackEventHint } from '../../prompts/corrections/eventHints'
import { accept, sendBack } from '../closing/judgeClosing'
import { type Objection, objectionTo } from '../closing/objections'
import type { Work } from '../closing/Work'
import type { LoopRun } from '../LoopRun'
import { type LoopState, withMessage } from '../LoopState'
import { judgeNo, reasonOf } from './judgeNo'
import { reviewWork } from './reviewWork'
import { yesGuards } from './yesGuards'

/** Judges an answer in which the model judges its own work. */
export async function judgeEvaluation(
  state: LoopState,
  text: string,
  signal: EvalSignal,
  work: Work,
  run: LoopRun,
): Promise<LoopState> {
  return signal.kind === 'done'
    ? judgeYes(state, text, work, run)
    : goOnAfterNo(state, text, signal, work, run)
}

async function judgeYes(state: LoopState, text: string, work: Work, run: LoopRun): Promise<LoopState> {
  const counted = { ...state, sendBackCount: state.sendBackCount + 1 }
  const isNew = ({ once }: Objection) => !once || !state.said.includes(once)
  for (const guard of yesGuards) {
    const objection = await guard(text, work)
    if (objection && isNew(objection)) return refuseYes(counted, objection, run)
  }
  const objection = objectionTo({ text, tool: '自评完成' }, work, state.said)
  if (objection) return refuseYes(state, objection, run)
  // It costs a model call, so it comes last.
  const review = await reviewWork(state, run)
  return review
    ? refuseYes({ ...counted, reviews: review.reviews }, review.objection, run)
    : accept(state, work, run)
}

function refuseYes(state: LoopState, objection: Objection, run: LoopRun): LoopState {
  return withMessage(sendBack(state, objection, run), { role: 'user', content: objection.order })
}

function goOnAfterNo(
  before: LoopState,
  text: string,
  signal: EvalSignal,
  work: Work,
  run: LoopRun,
): LoopState {
  const { stream, task } = run
  const times = before.sendBackCount + 1
  const reason = reasonOf(text, signal).trim().slice(0, 120)
  stream.emitOperation(`📝 自我评估未完成：${reason || 'LLM 自我评估为未完成'}`)
  const isDeployReady = task.overallStatus === 'deploy-ready'
  const { order, notice, kind, isUntrue } = judgeNo({ text, signal, times, isDeployReady }, work)
  // It was told that this is no reason, and has no other: what is done has to be judged by what can run it.
  if (kind === 'over-verify' && before.hintCounters[kind]) return accept(before, work, run)
  // A claim that nothing backs weighs double, but says nothing of how the work stands.
  const state = isUntrue
    ? { ...before, sendBackCount: times + 1 }
    : { ...before, sendBackCount: times, lastNoCount: times }
  if (!kind) return withMessage(sendBack(state, { order, notice }, run), { role: 'user', content: order })
  const { counter, hintCounters } = trackEventHint(state.hintCounters, kind, state.round)
  const judged = sendBack({ ...state, hintCounters }, { order, notice: notice + repeatNote(counter) }, run)
  return withMessage(judged, { role: 'user', content: buildRepeatPrefix(kind, counter) + order })
}
