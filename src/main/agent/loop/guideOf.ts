import { buildToolDecisionGuide } from '../prompts/toolDecisionGuide'
import type { LoopRun } from './LoopRun'
import type { LoopState } from './LoopState'

const longFrom = 10

/** Where the work stands, for the next request; empty as long as the conversation says it. */
export function guideOf(
  { isCompacted, round }: LoopState,
  { task: { goal, mayEndInWords }, plan }: LoopRun,
): string {
  if (!isCompacted && round < longFrom) return ''
  const isGoal = plan.length === 1 && plan[0]?.description === goal
  return buildToolDecisionGuide({
    goal: mayEndInWords ? '' : goal, // the whole of it is for others to do
    plan: isGoal ? [] : plan,
  })
}
