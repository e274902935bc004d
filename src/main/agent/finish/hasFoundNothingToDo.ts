import { CLOSING_TOOLS, NO_ACTION_NEEDED_TOOL } from '../../tools/registry/toolNames'
import { givesAdvice } from '../loop/closing/givesAdvice'
import type { AgentState } from '../task/state/AgentState'
import { extractFinalContent } from '../task/state/dialog'

const alreadySo =
  /(?:不用|不需要|不必|无需|无须|没有?必要)(?:再|做|作|进行|任何)*(?:改|修|更|变|调整|操作|处理|动)|(?:本来|原本|已经?)就?(?:是|有|为|存在|满足|符合)|\balready\b|\bno changes? (?:is |are )?(?:needed|required|necessary)\b|\bnothing to (?:do|change|fix)\b/i
const namesWork = /应该|应当|应改|需要(?:你|您|把|将|改|修)|要改|改成|改为|\b(?:should|recommend)\b/i

/** A model that has looked and finds all as it is wanted has done its work; it says so, or it stands by its word. */
export function hasFoundNothingToDo(state: AgentState, wasToldToAct: boolean): boolean {
  const { toolExecutions, completedByLLM } = state
  const hasLooked = toolExecutions.some(({ name, success }) => success && !CLOSING_TOOLS.has(name))
  if (!completedByLLM || !hasLooked) return false
  if (toolExecutions.at(-1)?.name === NO_ACTION_NEEDED_TOOL) return true
  const answer = extractFinalContent(state)
  return (wasToldToAct || alreadySo.test(answer)) && !namesWork.test(answer) && !givesAdvice(answer)
}
