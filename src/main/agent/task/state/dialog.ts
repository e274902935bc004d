import { textOf } from '../../../models/request/messageContent'
import type { LLMMessage } from '../../../models/request/types'
import { goOnWriting } from '../../prompts/closingMessages'
import { actionsOf } from '../../work/evidence'
import type { AgentState } from './AgentState'

export const extractFinalContent = ({
  messages,
  finalResult,
}: Pick<AgentState, 'messages' | 'finalResult'>): string =>
  lastAnswer(messages) || finalResult || '任务执行完成'

/** What the model has last said to the user. An answer that was cut off by its length goes on in the next message. */
export function lastAnswer(messages: readonly LLMMessage[]): string {
  const saysSomething = (message: LLMMessage) =>
    message.role === 'assistant' && !message.isAside && textOf(message).trim() !== ''
  const last = messages.findLastIndex(saysSomething)
  let first = last
  while (messages[first - 1]?.content === goOnWriting) first -= 2
  return messages
    .slice(Math.max(0, first), last + 1)
    .filter(saysSomething)
    .map(textOf)
    .join('')
}

/**
 * What the model has answered in its turn, without what the program tells the user beside it. What it says of the checks
 * doesn't take the place of its answer, unless it has gone on working.
 */
export function answerOfTurn(state: AgentState): string {
  const { messages, finalResult, toolExecutions, callsWhenTold, answerWhenTold } = state
  const last = lastAnswer(messages) || finalResult
  const hasWorked = actionsOf(toolExecutions.slice(callsWhenTold)).length > 0
  const isApart = answerWhenTold && !hasWorked && answerWhenTold !== last
  return (isApart ? `${answerWhenTold}\n\n${last}` : last)
    .replace(/【思考过程】[^]*?【\/思考过程】|【\/?回答】/g, '')
    .trim()
}
