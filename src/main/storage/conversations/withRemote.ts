import { joinMessages, nextChangeAt, type ChatMessage, type Conversation } from '../../../shared/conversation'

/**
 * Adds messages from the cloud service to a conversation. Returns undefined if there are no new ones. The service
 * uses its own message ids, so messages are compared by their text. The text of withdrawn messages is no longer
 * known, so a conversation with such messages isn't changed.
 */
export function withRemote(stored: Conversation | undefined, remote: Conversation): Conversation | undefined {
  if (!stored) return remote.messages.length > 0 ? remote : undefined
  if (stored.withdrawn) return undefined
  const wordsOf = ({ role, content }: ChatMessage) => `${role}:${content.trim()}`
  const known = new Set(stored.messages.flatMap((message) => [message.id, wordsOf(message)]))
  const lacking = remote.messages.filter((message) => !known.has(message.id) && !known.has(wordsOf(message)))
  const joined = joinMessages(stored, { messages: lacking })
  if (joined.messages.length === stored.messages.length) return undefined
  const messages = joined.messages.toSorted((a, b) => a.timestamp - b.timestamp)
  return { ...stored, ...joined, messages, updatedAt: nextChangeAt(stored) }
}
