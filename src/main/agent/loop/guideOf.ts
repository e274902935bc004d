import { requirementOrder } from '../prompts/requirementOrder'
import type { LoopRun } from './LoopRun'
import type { LoopState } from './LoopState'

const longFrom = 10

/** What a long run may have lost sight of: the goal and, after compaction, the requirement that is being worked on. */
export function guideOf({ isCompacted, round }: LoopState, { task }: LoopRun): string {
  if (!isCompacted && round < longFrom) return ''
  const { goal, mayEndInWords, requirements, currentRequirementIndex: at } = task
  const requirement = isCompacted ? requirements[at] : undefined
  return [
    !mayEndInWords && `【用户的目标】${goal}`, // the whole of it is for others to do
    requirement && requirementOrder(requirement, `${at + 1}/${requirements.length}`),
    isCompacted && task.humanInterventionGuidance && `【用户指引】${task.humanInterventionGuidance}`,
  ]
    .filter(Boolean)
    .join('\n')
}
