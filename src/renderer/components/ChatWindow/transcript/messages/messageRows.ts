import type { ChatMessage } from '../../../../../shared/conversation'

/** One row of what was said. */
export type MessageRow = { key: string } & (
  | { kind: 'said' | 'answer' | 'files'; message: ChatMessage }
  | { kind: 'foot'; message: ChatMessage; isLast: boolean }
)

export function messageRows(message: ChatMessage): MessageRow[] {
  const { id, role, content, generatedFiles } = message
  if (role === 'user') return [{ kind: 'said', key: id, message }]
  return [
    ...(content ? [{ kind: 'answer' as const, key: id, message }] : []),
    ...(generatedFiles ? [{ kind: 'files' as const, key: `${id}:files`, message }] : []),
  ]
}

/** Every answer has the same foot, whether a task gave it or not. */
export const footRows = (message: ChatMessage, isLast: boolean): MessageRow[] =>
  message.role === 'user' ? [] : [{ kind: 'foot', key: `${message.id}:foot`, message, isLast }]
