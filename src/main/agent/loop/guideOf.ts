import { READ_TOOL_NAMES } from '../../tools/registry/readToolNames'
import { onlyAsks } from '../../../shared/goals/onlyAsks'
import { buildToolDecisionGuide } from '../prompts/toolDecisionGuide'
import type { LoopRun } from './LoopRun'
import type { LoopState } from './LoopState'

const longFrom = 10

/** Where the work stands, for the next request; empty when the conversation says it. */
export function guideOf(state: LoopState, { task: { goal, mayEndInWords }, plan }: LoopRun): string {
  const isGoal = plan.length === 1 && plan[0]?.description === goal
  const reads = state.records.filter(({ name, success }) => success && READ_TOOL_NAMES.has(name))
  return buildToolDecisionGuide({
    goal: mayEndInWords ? '' : goal, // the whole of it is for others to do
    onlyAsks: mayEndInWords || onlyAsks(goal),
    recentToolCalls: state.memory.recentToolCalls,
    readFiles: new Set(reads.map(({ args }) => args.path)).size,
    plan: isGoal ? [] : plan,
    isLong: state.isCompacted || state.round >= longFrom,
  })
}
