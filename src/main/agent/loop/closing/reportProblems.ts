import { judgedCalls } from '../../task/state/callsOfTurn'
import { openProblems } from '../../verify/problems/openProblems'
import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'

/**
 * Returns the problems that the model hasn't been told about yet. Each is reported only once; after that, the model's
 * decision stands.
 */
export async function reportProblems(
  state: LoopState,
  { task }: LoopRun,
): Promise<{ state: LoopState; problems: string[] }> {
  const { workspacePath, requirements, currentRequirementIndex: current } = task
  const problems = await openProblems({
    records: [...judgedCalls(task), ...state.records],
    workspacePath: workspacePath || state.workspacePath,
    requirements: requirements.slice(0, current + 1),
  })
  const unreported = problems.filter(({ fact }) => !state.givenHints.includes(fact))
  if (unreported.length === 0) return { state, problems: [] }
  const facts = unreported.map(({ fact }) => fact)
  return {
    state: { ...state, givenHints: [...state.givenHints, ...facts] },
    problems: unreported.map(({ fact, cause }) => `${fact}：${cause}`),
  }
}
