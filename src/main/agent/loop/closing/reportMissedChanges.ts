import { missedChanges } from '../../work/missedChanges'
import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'

/**
 * Returns the failed changes that the model hasn't been told about yet. Each is reported only once; after that, the
 * model's decision stands.
 */
export function reportMissedChanges(
  state: LoopState,
  { task }: LoopRun,
): { state: LoopState; missed: string[] } {
  const changes = missedChanges([...task.toolExecutions, ...state.records], task.workspacePath)
  const unreported = changes.filter(({ fact }) => !state.givenHints.includes(fact))
  if (unreported.length === 0) return { state, missed: [] }
  const facts = unreported.map(({ fact }) => fact)
  return {
    state: { ...state, givenHints: [...state.givenHints, ...facts] },
    missed: unreported.map(({ fact, cause }) => `${fact}：${cause}`),
  }
}
