import type { StreamGroups } from '../task/stream/AnswerStream'
import type { LoopRun } from './LoopRun'
import type { LoopState } from './LoopState'

const mostRounds = 1000

/** Of a round, over all runs of a task: a text that was cut off goes on in its own. */
export function streamGroups({ round, continuations }: LoopState, { task }: LoopRun): StreamGroups {
  const number = task.iterationCount * mostRounds + round - continuations
  return { answer: `graph-thought-${number}`, thinking: `graph-thinking-${number}` }
}
