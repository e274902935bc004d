import type { ChatMessage } from '../../../../../shared/conversation'

/** One row of what was said without a task. */
export type MessageRow = { key: string } & { kind: 'said' | 'answer'; message: ChatMessage }

export function messageRows(message: ChatMessage): MessageRow[] {
  const kind = message.role === 'user' ? 'said' : 'answer'
  return message.content ? [{ kind, key: message.id, message }] : []
}
