export interface ChatMessage {
  id: string
  role: 'user' | 'assistant' | 'system'
  content: string
  timestamp: number
  /** Of an answer that a task gives; the task itself stands in the task store. */
  agentPhaseData?: { taskId: string; status: string; goal: string; steps: []; error?: string }
}

export const taskIdOf = ({ agentPhaseData }: ChatMessage): string | undefined => agentPhaseData?.taskId

/** One conversation of the chat, as it is stored. Never change one in place: make a new record. */
export interface Conversation {
  id: string
  title: string
  messages: ChatMessage[]
  createdAt: number
  mode: string
  workspacePath?: string
  workspaceName?: string
  updatedAt?: number
}

export interface ConversationSummary {
  id: string
  title: string
  mode: string
  createdAt: number
  workspacePath?: string
  workspaceName?: string
  lastActivityAt: number
  messageCount: number
  preview: string
}

const LONGEST_PREVIEW = 80

export function toConversationSummary(conversation: Conversation): ConversationSummary {
  const { id, title, mode, createdAt, workspacePath, workspaceName, messages } = conversation
  return {
    id,
    title,
    mode,
    createdAt,
    workspacePath,
    workspaceName,
    lastActivityAt: messages.at(-1)?.timestamp ?? createdAt,
    messageCount: messages.length,
    preview: previewOf(messages),
  }
}

function previewOf(messages: ChatMessage[]): string {
  const shown = messages.findLast((message) => message.role !== 'system' && message.content?.trim())
  if (!shown) return '(无内容)'
  const text = shown.content.replace(/[\r\n]+/g, ' ').trim()
  return text.length > LONGEST_PREVIEW ? `${text.slice(0, LONGEST_PREVIEW)}…` : text
}

/**
 * The stored list with this page's changes in it. What this page didn't change stays as stored, be it changed,
 * added or removed by another window.
 */
export function withOwnChanges(
  stored: Conversation[],
  own: Conversation[],
  isChanged: (conversation: Conversation, inStore?: Conversation) => boolean,
): Conversation[] {
  const others = new Map(stored.map((conversation) => [conversation.id, conversation]))
  const merged: Conversation[] = []
  for (const conversation of own) {
    const inStore = others.get(conversation.id)
    others.delete(conversation.id)
    if (isChanged(conversation, inStore)) merged.push(conversation)
    else if (inStore) merged.push(inStore)
  }
  return [...merged, ...others.values()]
}

/** Of two lists that were written apart; of a conversation in both, the version that went on longer. */
export const mergeNewest = (later: Conversation[], earlier: Conversation[]): Conversation[] =>
  withOwnChanges(
    earlier,
    later,
    (conversation, other) => !other || lastChangeOf(conversation) >= lastChangeOf(other),
  )

function lastChangeOf({ updatedAt = 0, createdAt, messages }: Conversation): number {
  return Math.max(updatedAt, createdAt, messages.at(-1)?.timestamp ?? 0)
}

export const sameContent = (one: Conversation, other: Conversation | undefined): boolean =>
  JSON.stringify(one) === JSON.stringify(other)

export const sameRecords = (one: Conversation[], other: Conversation[]): boolean =>
  one.length === other.length && one.every((conversation, index) => conversation === other[index])
