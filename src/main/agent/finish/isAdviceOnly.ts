/*
 * Decides whether a task that called for action ended in mere words. Exemptions and recorded
 * actions are checked first, then the assistant's messages, and last whether the model looked and
 * found nothing to do.
 */
import { textOf } from '../../models/request/messageContent'
import { onlyAsks } from '../../../shared/goals/onlyAsks'
import { isWantedCode, isWantedText } from '../classify/wantedText'
import { adviceIsNoDeed, hasNotBegun } from '../prompts/closingMessages'
import type { AgentState } from '../task/state/AgentState'
import { actionsOf, isActionTask } from '../work/evidence'
import { hasFoundNothingToDo } from './hasFoundNothingToDo'

/** A goal that asks for a change is not done by words, unless a model that has looked finds nothing to be done. */
export function isAdviceOnly(state: AgentState): boolean {
  const { goal, toolExecutions } = state
  if (state.mayEndInWords || !isActionTask(state) || onlyAsks(goal) || actionsOf(toolExecutions).length > 0)
    return false
  const answers = state.messages.filter(({ role }) => role === 'assistant').map(textOf)
  const isWanted = (answer: string) => isWantedText(goal, answer) || isWantedCode(goal, answer)
  // One wanted text or code in any assistant message is enough, not just in the last.
  return !answers.some(isWanted) && !hasFoundNothingToDo(state, wasToldToAct(state))
}

/**
 * Either a retry or one of two reminders in the dialog counts. Reminders are compared as whole
 * strings, so a message that embeds one in longer text isn't recognized.
 */
export function wasToldToAct({ messages, executeRetryCount, requirementRetryCount }: AgentState): boolean {
  return (
    executeRetryCount + requirementRetryCount > 0 ||
    messages.some(({ content }) => content === hasNotBegun || content === adviceIsNoDeed)
  )
}
