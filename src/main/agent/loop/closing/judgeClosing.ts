import { callTitle } from '../../calls/callTitle'
import { onlyAsks } from '../../classify/onlyAsks'
import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'
import { missedChanges } from './missedChanges'
import { type Objection, objectionTo } from './objections'

const maxReminders = 2

export function objectionToWork(
  state: LoopState,
  answer: string,
  { task, toolRegistry }: LoopRun,
): Objection | undefined {
  const records = [...task.toolExecutions, ...state.records]
  const missed = missedChanges(records).map(({ name, args }) =>
    callTitle(name, toolRegistry.getTool(name), args, task),
  )
  const hasBegun = state.hasWritten || records.length + state.reminders > 0
  const hasActed = records.some(
    ({ name, success }) => success && toolRegistry.getSecurityLevel(name) !== 'low',
  )
  return objectionTo(answer, { goal: task.goal, hasBegun, hasActed, missed })
}

/** A model that has been told twice has the last word, where that may stand. */
export function insist(state: LoopState, { notice }: Objection, { stream }: LoopRun): LoopState {
  if (notice) stream.emitOperation(notice)
  const reminders = state.reminders + 1
  if (reminders <= maxReminders) return { ...state, reminders }
  return { ...state, reminders, end: notice ? 'unfinished' : 'completed' }
}

/** Whatever the model says: where every call failed, nothing was done. An answer may stand without. */
export function hasOnlyFailed({ records }: LoopState, { task }: LoopRun): boolean {
  return records.length > 0 && !records.some(({ success }) => success) && !onlyAsks(task.goal)
}
