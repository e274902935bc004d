import type { StreamGroups } from '../task/stream/AnswerStream'
import type { LoopRun } from './LoopRun'
import type { LoopState } from './LoopState'

const maxRounds = 1000

/**
 * Returns the group ids for the texts of a round, unique within the task. The continuation of a cut answer keeps the
 * ids of its beginning.
 */
export function streamGroups({ round, continuations }: LoopState, { task }: LoopRun): StreamGroups {
  const number = task.iterationCount * maxRounds + round - continuations
  return { answer: `graph-thought-${number}`, thinking: `graph-thinking-${number}` }
}
