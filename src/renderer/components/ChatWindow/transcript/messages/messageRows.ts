import type { ChatMessage, WithdrawnPart } from '../../../../../shared/conversation'

/** A row of the transcript that belongs to a message. `isLast` is set for the last message. */
export type MessageRow = { key: string; message: ChatMessage } & (
  | { kind: 'avatar' | 'thoughts' | 'answer' | 'sources' | 'files' }
  | { kind: 'said'; isLast: boolean }
  | { kind: 'foot'; isLast: boolean; isReply: boolean }
)

/** A row that offers to restore removed messages. */
export interface WithdrawnRow {
  kind: 'withdrawn'
  key: string
  part: WithdrawnPart
}

/** Returns the rows for messages that were removed after the given message, or at the conversation's beginning. */
export const withdrawnRows = (parts: readonly WithdrawnPart[], after: string): WithdrawnRow[] =>
  parts.flatMap((part) => (part.after === after ? { kind: 'withdrawn', key: part.id, part } : []))

/** The rows of an answer without a task. Empty ones have no height. */
const PARTS = ['thoughts', 'answer', 'sources', 'files'] as const

export function messageRows(message: ChatMessage, isLast: boolean): MessageRow[] {
  const { id, role } = message
  if (role === 'user') return [{ kind: 'said', key: id, message, isLast }]
  return PARTS.map((kind) => ({ kind, key: `${id}:${kind}`, message }))
}

/** Returns the row with the sender's picture, which is the first of each message. */
export const avatarRow = (message: ChatMessage): MessageRow => ({
  kind: 'avatar',
  key: `${message.id}:avatar`,
  message,
})

/** Returns the last row of an answer, which is the same with and without a task. */
export const footRows = (message: ChatMessage, isLast: boolean, isReply: boolean): MessageRow[] =>
  message.role === 'user' ? [] : [{ kind: 'foot', key: `${message.id}:foot`, message, isLast, isReply }]
