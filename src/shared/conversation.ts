import type { TokenUsage } from './agent/usage'
import type { GeneratedFile } from './agent/work'

/** A file that was sent with a message. */
export interface ChatAttachment {
  id: string
  name: string
  type: 'image' | 'pdf' | 'code' | 'text'
  /** Its text, or an image as a data address. */
  content?: string
  size: number
  /** What is neither text nor image, as a data address. */
  base64?: string
  /** Where it lies, when that is known. */
  path?: string
}

/** A source that an answer names by its number. */
export interface SearchReference {
  index: number
  url: string
  title: string
  snippet: string
  siteIcon?: string
}

/** What was searched and read for an answer. */
export interface ThinkingBlock {
  type?: string
  searchResults?: {
    title: string
    url: string
    snippet?: string
    siteIcon?: string
    icon?: string
    date?: string
  }[]
  browsePages?: { title: string; url: string; summary?: string }[]
  [field: string]: unknown
}

export interface ChatMessage {
  id: string
  role: 'user' | 'assistant' | 'system'
  content: string
  timestamp: number
  /** Of an answer that is still being written. One that a later start of the program finds so was cut off. */
  isStreaming?: boolean
  /** Why an answer failed. What had come of it by then is its content. */
  error?: string
  /** The user has stopped the answer. */
  isStopped?: boolean
  /** The answer ends in the middle: the model may write no more at once. */
  isCutShort?: boolean
  files?: ChatAttachment[]
  /** What the user named with an at sign. */
  referencedFiles?: string[]
  thinking?: string
  thinkingBlocks?: ThinkingBlock[]
  thinkingSeconds?: number
  sequentialRefMap?: SearchReference[]
  tokenUsage?: TokenUsage
  tokenUsageEstimated?: boolean
  durationMs?: number
  /** Documents that were made of the answer. */
  generatedFiles?: GeneratedFile[]
  feedback?: 'up' | 'down'
  agentPhaseData?: AgentPhaseData
}

/** Of an answer that a task gives, as much as the conversation keeps; the task itself stands in the task store. */
interface AgentPhaseData {
  taskId: string
  status: string
  goal: string
  steps: []
  error?: string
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
  /** The agent of the user's own that works in it. */
  agentId?: string
  /** Its plans are carried out without asking. */
  approvesPlans?: boolean
  updatedAt?: number
  /** The ids of messages that were taken back: a window or browser that still has them would bring them back, too. */
  withdrawn?: string[]
  withdrawnParts?: WithdrawnPart[]
  /** Only a part has this, so that none is taken for a whole one. */
  earlier?: never
}

/** Messages that were taken back together. They lie in a record of their own, from which they can come back. */
export interface WithdrawnPart {
  id: string
  /** The lasting id of the message that they followed; empty at the beginning. */
  after: string
  count: number
  /** Only an answer was taken back, not what the user said. */
  isAnswer: boolean
  withdrawnAt: number
  /** They have come back. Another window may not know it yet. */
  isBack?: true
}

/** A message that comes back has a new id, because its former one is known as taken back. This part of it stays. */
export const lastingId = ({ id }: Pick<ChatMessage, 'id'>): string => id.split('~', 1)[0]!

/** A conversation of which only some messages were read. So many come before them. */
export interface ConversationPart extends Omit<Conversation, 'earlier'> {
  earlier: number
}

type AsFarAsRead = Conversation | ConversationPart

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
  changedAt: number
  /** When a task answered last: how it stood when that was stored. */
  taskStatus?: string
}

const LONGEST_PREVIEW = 80

export function toConversationSummary(conversation: AsFarAsRead): ConversationSummary {
  const { id, title, mode, createdAt, workspacePath, workspaceName, messages } = conversation
  return {
    id,
    title,
    mode,
    createdAt,
    workspacePath,
    workspaceName,
    lastActivityAt: messages.at(-1)?.timestamp ?? createdAt,
    messageCount: messageCountOf(conversation),
    preview: previewOf(messages),
    changedAt: changedAt(conversation),
    taskStatus: messages.at(-1)?.agentPhaseData?.status,
  }
}

function previewOf(messages: ChatMessage[]): string {
  const shown = messages.findLast((message) => message.role !== 'system' && message.content?.trim())
  if (!shown) return '(无内容)'
  const text = shown.content.replace(/[\r\n]+/g, ' ').trim()
  return text.length > LONGEST_PREVIEW ? `${text.slice(0, LONGEST_PREVIEW)}…` : text
}

/** With those that were not read. */
export const messageCountOf = ({ earlier = 0, messages }: AsFarAsRead): number => earlier + messages.length

/** Of two versions the one with the later time counts. */
export const changedAt = ({ updatedAt = 0, createdAt, messages }: AsFarAsRead): number =>
  Math.max(updatedAt, createdAt, messages.at(-1)?.timestamp ?? 0)

/** The time of a change that follows this version: later than its own, also when the clock was set back. */
export const nextChangeAt = (conversation: AsFarAsRead): number =>
  Math.max(Date.now(), changedAt(conversation) + 1)

/**
 * What is new in a version of a conversation, small however long the conversation is. It takes away only messages that
 * it names, so that whoever has read only a part can't lose the others.
 */
export interface ConversationChange extends Omit<Conversation, 'messages'> {
  /** Those that are new or different. */
  messages: ChatMessage[]
  /** With these. */
  messageCount: number
}

export function changeOf(before: AsFarAsRead | undefined, conversation: AsFarAsRead): ConversationChange {
  const { messages, earlier: _, ...fields } = conversation
  const known = new Set(before?.messages)
  return {
    ...fields,
    messages: messages.filter((message) => !known.has(message)),
    messageCount: messageCountOf(conversation),
  }
}

/**
 * The stored version with a change in it. What another window has added meanwhile stays. Nothing when messages are
 * missing that the change builds upon.
 */
export function withChange(
  stored: Conversation | undefined,
  change: ConversationChange,
): Conversation | undefined {
  const { messages: changed, messageCount, ...fields } = change
  const joined = joinMessages(stored, { ...fields, messages: changed })
  const known = new Set(change.withdrawn)
  const unheard = stored?.withdrawn?.filter((id) => !known.has(id)) ?? [] // whoever sent the change still counts them
  return joined.messages.length + unheard.length < messageCount ? undefined : { ...fields, ...joined }
}

type Messages = Pick<AsFarAsRead, 'messages' | 'withdrawn' | 'withdrawnParts'>

/** The messages of both, in the later's words, but for those that were taken back in either. */
export function joinMessages(former: Messages | undefined, later: Messages): Messages {
  const withdrawn = new Set([...(former?.withdrawn ?? []), ...(later.withdrawn ?? [])])
  const messages = withMessages(former?.messages ?? [], later.messages)
  if (withdrawn.size === 0) return { messages }
  return {
    withdrawn: [...withdrawn],
    withdrawnParts: joinParts([...(former?.withdrawnParts ?? []), ...(later.withdrawnParts ?? [])]),
    messages: messages.filter(({ id }) => !withdrawn.has(id)),
  }
}

/** What has come back in one of them has come back. */
function joinParts(parts: WithdrawnPart[]): WithdrawnPart[] {
  const back = parts.filter(({ isBack }) => isBack)
  return [...new Map([...parts, ...back].map((part) => [part.id, part])).values()]
}

/** The ways back that are open. */
export const openParts = ({ withdrawnParts = [] }: Pick<Conversation, 'withdrawnParts'>): WithdrawnPart[] =>
  withdrawnParts.filter(({ isBack }) => !isBack)

/** Takes back all messages from a place on, and puts others there, if any. */
export const withdrawFrom = <Some extends AsFarAsRead>(
  conversation: Some,
  at: number,
  instead: ChatMessage[] = [],
): Some => ({
  ...conversation,
  withdrawn: [...(conversation.withdrawn ?? []), ...conversation.messages.slice(at).map(({ id }) => id)],
  messages: [...conversation.messages.slice(0, at), ...instead],
})

/** Those that are there already are replaced, the others follow. */
function withMessages(before: ChatMessage[], changed: ChatMessage[]): ChatMessage[] {
  const known = new Set(before.map(({ id }) => id))
  const replacements = new Map(changed.map((message) => [message.id, message]))
  return [
    ...before.map((message) => replacements.get(message.id) ?? message),
    ...changed.filter(({ id }) => !known.has(id)),
  ]
}
