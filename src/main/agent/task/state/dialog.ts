import { textOf } from '../../../models/request/messageContent'
import type { AgentState } from './AgentState'

export function extractFinalContent(state: Pick<AgentState, 'messages' | 'finalResult'>): string {
  const answer = state.messages.findLast(
    (message) => message.role === 'assistant' && textOf(message).trim() !== '',
  )
  return answer ? textOf(answer) : state.finalResult || '任务执行完成'
}
