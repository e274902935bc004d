/*
 * Loads the list of stored conversations, then the messages of each, one request after another,
 * and converts the records to the program's own types. Missing or malformed fields get defaults
 * instead of causing an error.
 */
import type { ChatMessage, Conversation } from '../../../shared/conversation'
import type { JsonRecord } from '../../../shared/record'
import { fetchRecords } from '../fetchRecords'
import { API_ENDPOINTS, pathId } from '../serverApi'

/**
 * Returns the conversations that the cloud service has
 * stored for this installation; empty if the request fails.
 */
export async function fetchRemoteConversations(): Promise<Conversation[]> {
  const found: Conversation[] = []
  for (const { id, title, createdAt } of (await fetchList()) ?? []) {
    const messages = await fetchList(`/${pathId(String(id))}/messages`)
    // Skips a conversation whose messages can't be loaded, rather than showing it as empty. One
    // with an empty list is kept.
    if (!messages) continue
    found.push({
      id: String(id),
      title: textOr(title, '新对话'),
      createdAt: readTime(createdAt),
      mode: 'chat',
      messages: messages.map(readMessage),
    })
  }
  return found
}

async function fetchList(path = ''): Promise<JsonRecord[] | undefined> {
  const records = await fetchRecords(API_ENDPOINTS.conversations + path)
  // Records without an ID are dropped, since the ID is needed for the path of the messages. A
  // failed request stays undefined, which differs from an empty list.
  return records?.filter(({ id }) => id)
}

/**
 * Any role other than "user" and "system" counts as the assistant's, and empty thinking becomes
 * undefined.
 */
const readMessage = ({ id, role, content, thinking, timestamp }: JsonRecord): ChatMessage => ({
  id: String(id),
  role: role === 'user' || role === 'system' ? role : 'assistant',
  content: textOr(content, ''),
  thinking: textOr(thinking, '') || undefined,
  timestamp: readTime(timestamp),
})

const textOr = (value: unknown, other: string): string => (typeof value === 'string' && value ? value : other)

/** The service sends times in UTC, but without a time zone. */
function readTime(value: unknown): number {
  // Turns "2026-01-02 03:04:05" into "2026-01-02T03:04:05Z"; without the Z it would be read as
  // local time. Text in another form, such as one with its own offset, stays as it is.
  const text = String(value ?? '').replace(/^(\d{4}-\d\d-\d\d) (\d\d:\d\d:\d\d)$/, '$1T$2Z')
  const time = typeof value === 'number' ? value : new Date(text).getTime()
  // An unreadable date gives NaN, which becomes 0.
  return time || 0
}
