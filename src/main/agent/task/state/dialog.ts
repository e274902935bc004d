import { textOf } from '../../../models/request/messageContent'
import type { LLMMessage } from '../../../models/request/types'
import { goOnWriting } from '../../prompts/closingMessages'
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
