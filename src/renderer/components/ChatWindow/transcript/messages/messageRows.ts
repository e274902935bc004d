import type { ChatMessage } from '../../../../../shared/conversation'

/** One row of what was said. `isLast`: nothing follows the message. */
export type MessageRow = { key: string; message: ChatMessage } & (
  { kind: 'answer' | 'files' } | { kind: 'said' | 'foot'; isLast: boolean }
)

export function messageRows(message: ChatMessage, isLast: boolean): MessageRow[] {
  const { id, role } = message
  if (role === 'user') return [{ kind: 'said', key: id, message, isLast }]
  return [
    { kind: 'answer', key: id, message },
    { kind: 'files', key: `${id}:files`, message },
  ]
}

/** Every answer has the same foot, whether a task gave it or not. */
export const footRows = (message: ChatMessage, isLast: boolean): MessageRow[] =>
  message.role === 'user' ? [] : [{ kind: 'foot', key: `${message.id}:foot`, message, isLast }]
