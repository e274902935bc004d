import { textOf } from '../../../models/request/messageContent'
import type { AgentState } from './AgentState'

export function extractDialog(state: Pick<AgentState, 'messages'>): string {
  const lines: string[] = []
  for (const message of state.messages) {
    const text = textOf(message)
    if (message.role === 'assistant' && text.trim()) lines.push(`AI: ${text}`)
    if (message.role === 'user') lines.push(`User: ${text}`)
    if (message.role === 'tool') lines.push(`[Tool Result] ${text.slice(0, 200)}`)
  }
  return lines.join('\n')
}

export function extractFinalContent(state: Pick<AgentState, 'messages' | 'finalResult'>): string {
  const answer = state.messages.findLast(
    (message) => message.role === 'assistant' && textOf(message).trim() !== '',
  )
  return answer ? textOf(answer) : state.finalResult || '任务执行完成'
}
