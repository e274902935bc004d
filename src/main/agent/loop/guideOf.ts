import { READ_TOOL_NAMES } from '../../tools/registry/readToolNames'
import { onlyAsks } from '../classify/onlyAsks'
import { isNewProjectGoal } from '../classify/project'
import { buildToolDecisionGuide } from '../prompts/toolDecisionGuide'
import type { LoopRun } from './LoopRun'
import type { LoopState } from './LoopState'

/** Where the work stands, for the next request. */
export function guideOf(state: LoopState, { task, plan }: LoopRun): string {
  const { goal, workspacePath } = task
  const isGoal = plan.length === 1 && plan[0]?.description === goal
  return buildToolDecisionGuide({
    goal,
    workspacePath,
    iteration: state.round,
    isNewProject: isNewProjectGoal(goal),
    onlyAsks: onlyAsks(goal),
    recentToolCalls: state.tools.recentToolCalls,
    readFiles: state.isCompacted ? [] : filesReadIn(state),
    plan: isGoal ? [] : plan,
  })
}

/** Those of this run: what an earlier one has read is not before the model. */
function filesReadIn({ records }: LoopState): string[] {
  const reads = records.filter(({ name, success }) => success && READ_TOOL_NAMES.has(name))
  return [...new Set(reads.flatMap(({ args }) => (typeof args.path === 'string' ? args.path : [])))]
}
