import { missedChanges } from '../../work/missedChanges'
import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'

/** The failed changes that the model hasn't heard of yet. It is told of each once, and then has the last word. */
export function tellMissedChanges(
  state: LoopState,
  { task }: LoopRun,
): { state: LoopState; missed: string[] } {
  const changes = missedChanges([...task.toolExecutions, ...state.records], task.workspacePath)
  const news = changes.filter(({ fact }) => !state.told.includes(fact))
  if (news.length === 0) return { state, missed: [] }
  const facts = news.map(({ fact }) => fact)
  return {
    state: { ...state, told: [...state.told, ...facts] },
    missed: news.map(({ fact, cause }) => `${fact}：${cause}`),
  }
}
