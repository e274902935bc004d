import { joinMessages, nextChangeAt, type ChatMessage, type Conversation } from '../../../shared/conversation'

/**
 * A conversation with what the cloud service has of it besides; nothing when that is nothing new. There each message
 * has an id of the service's own, so that the words tell whether it is known. Of what was taken back no words are left:
 * such a conversation takes no more.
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
