import type { ChatMessage, WithdrawnPart } from '../../../../../shared/conversation'

/** One row of what was said. `isLast`: nothing follows the message. */
export type MessageRow = { key: string; message: ChatMessage } & (
  | { kind: 'avatar' | 'thoughts' | 'answer' | 'sources' | 'files' }
  | { kind: 'said'; isLast: boolean }
  | { kind: 'foot'; isLast: boolean; isReply: boolean }
)

/** The way back to messages that were taken back. */
export interface WithdrawnRow {
  kind: 'withdrawn'
  key: string
  part: WithdrawnPart
}

/** Those that followed a message, or the conversation's beginning. */
export const withdrawnRows = (parts: readonly WithdrawnPart[], after: string): WithdrawnRow[] =>
  parts.flatMap((part) => (part.after === after ? { kind: 'withdrawn', key: part.id, part } : []))

/** Of an answer that no task gives. One that has nothing to show takes no room. */
const PARTS = ['thoughts', 'answer', 'sources', 'files'] as const

export function messageRows(message: ChatMessage, isLast: boolean): MessageRow[] {
  const { id, role } = message
  if (role === 'user') return [{ kind: 'said', key: id, message, isLast }]
  return PARTS.map((kind) => ({ kind, key: `${id}:${kind}`, message }))
}

/** Each message begins with a sign of who speaks. */
export const avatarRow = (message: ChatMessage): MessageRow => ({
  kind: 'avatar',
  key: `${message.id}:avatar`,
  message,
})

/** Every answer has the same foot, whether a task gave it or not. */
export const footRows = (message: ChatMessage, isLast: boolean, isReply: boolean): MessageRow[] =>
  message.role === 'user' ? [] : [{ kind: 'foot', key: `${message.id}:foot`, message, isLast, isReply }]
