import { textOf } from '../../../models/request/messageContent'
import type { LLMMessage } from '../../../models/request/types'
import { continueAnswer, continueInterrupted } from '../../prompts/closingMessages'
import { actionsOf } from '../../outcome/evidence'
import type { AgentState } from './AgentState'

const asksToContinue = (message?: LLMMessage): boolean =>
  message?.content === continueAnswer || message?.content === continueInterrupted

/** Returns the model's last answer to the user. An answer that was cut off is joined with its continuation. */
export function lastAnswer(messages: readonly LLMMessage[]): string {
  const saysSomething = (message: LLMMessage) =>
    message.role === 'assistant' && !message.isAside && textOf(message).trim() !== ''
  const last = messages.findLastIndex(saysSomething)
  let first = last
  while (asksToContinue(messages[first - 1])) first -= 2
  return messages
    .slice(Math.max(0, first), last + 1)
    .filter(saysSomething)
    .map(textOf)
    .join('')
}

/**
 * Returns the model's answer of this turn, without notes that the program adds. Comments on failed checks are appended
 * to the earlier answer, unless the model has made further changes.
 */
export function answerOfTurn(state: AgentState): string {
  const { messages, toolExecutions, callsAtLastReport, answerAtLastReport } = state
  const last = lastAnswer(messages)
  const hasWorked = actionsOf(toolExecutions.slice(callsAtLastReport)).length > 0
  const isApart = answerAtLastReport && !hasWorked && answerAtLastReport !== last
  return (isApart ? `${answerAtLastReport}\n\n${last}` : last).trim()
}
