import type { TokenUsage } from './agent/usage'
import type { GeneratedFile } from './agent/work'

/** A file that was sent with a message. */
export interface ChatAttachment {
  id: string
  name: string
  type: 'image' | 'pdf' | 'code' | 'text'
  /** The file's text, or an image as a data URL. */
  content?: string
  size: number
  /** Any other file, as a data URL. */
  base64?: string
  /** The file's path, if known. */
  path?: string
}

/** A source that an answer cites by its number. */
export interface SearchReference {
  index: number
  url: string
  title: string
  snippet: string
  siteIcon?: string
}

/** Searches and web pages that an answer is based on. */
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
  /** The answer is still being written. If this is still set after a restart, the answer was interrupted. */
  isStreaming?: boolean
  /** Why the answer failed. `content` holds the part that had arrived by then. */
  error?: string
  /** The user has stopped the answer. */
  isStopped?: boolean
  /** The service has ended the answer early. */
  isCutShort?: boolean
  /** Why it did, as a sentence for the user. Undefined in messages of earlier versions: it was too long. */
  cutReason?: string
  files?: ChatAttachment[]
  /** Files that the user mentioned with "@". */
  referencedFiles?: string[]
  thinking?: string
  thinkingBlocks?: ThinkingBlock[]
  thinkingSeconds?: number
  sequentialRefMap?: SearchReference[]
  tokenUsage?: TokenUsage
  tokenUsageEstimated?: boolean
  durationMs?: number
  /** Documents that were created from the answer. */
  generatedFiles?: GeneratedFile[]
  feedback?: 'up' | 'down'
  /** Belongs to a run of an automation that had nothing to report. Only the last of these runs are kept. */
  isQuiet?: true
  agentPhaseData?: AgentPhaseData
}

/** The part of a task's data that is stored with its answer. The task itself is in the task store. */
interface AgentPhaseData {
  taskId: string
  status: string
  goal: string
  steps: []
  error?: string
}

export const taskIdOf = ({ agentPhaseData }: ChatMessage): string | undefined => agentPhaseData?.taskId

/** A stored conversation. Treat it as immutable: create a new object for each change. */
export interface Conversation {
  id: string
  title: string
  messages: ChatMessage[]
  createdAt: number
  mode: string
  workspacePath?: string
  workspaceName?: string
  /** The id of the user's own agent that works in this conversation. */
  agentId?: string
  /** Plans are carried out without asking the user. */
  approvesPlans?: boolean
  /** The hosts to which the user has allowed commands to connect and calls to send data. */
  allowedHosts?: string[]
  /** Tools of plugins and MCP servers whose calls the user has allowed. */
  allowedTools?: string[]
  /** Files without a copy, and folders with such files, that the user has allowed commands to overwrite. */
  allowedOverwrites?: string[]
  updatedAt?: number
  /**
   * Ids of removed messages. They keep other windows and browsers that still hold the messages from adding them again.
   */
  withdrawn?: string[]
  withdrawnParts?: WithdrawnPart[]
  /** The quiet messages that were deleted: all until a time, and their number. Other windows may still hold them. */
  dropped?: { until: number; count: number }
  /** Only a `ConversationPart` has this field, so that a part can't be used as a complete conversation. */
  earlier?: never
}

/** Messages that were removed together. They are kept in a separate record, from which they can be restored. */
export interface WithdrawnPart {
  id: string
  /** The `lastingId` of the message before them; empty if they were the first. */
  after: string
  count: number
  /** Only an answer was removed, not the user's message. */
  isAnswer: boolean
  withdrawnAt: number
  /** The messages have been restored. Kept because another window may not have seen that yet. */
  isBack?: true
}

/**
 * Returns the part of a message's id that never changes. A restored message gets a new id, because its old one is
 * marked as removed.
 */
export const lastingId = ({ id }: Pick<ChatMessage, 'id'>): string => id.split('~', 1)[0]!

/** A conversation of which only the last messages were loaded. `earlier` is the number of messages before them. */
export interface ConversationPart extends Omit<Conversation, 'earlier'> {
  earlier: number
}

/** What the user has chosen for a conversation. Unlike its messages, it rarely changes. */
export type ConversationSettings = Pick<
  ConversationPart,
  'id' | 'mode' | 'workspacePath' | 'workspaceName' | 'agentId'
>

type LoadedConversation = Conversation | ConversationPart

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
  /** The status of the task that gave the last answer, as last stored. */
  taskStatus?: string
}

const MAX_PREVIEW_LENGTH = 80

export function toConversationSummary(conversation: LoadedConversation): ConversationSummary {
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
  return text.length > MAX_PREVIEW_LENGTH ? `${text.slice(0, MAX_PREVIEW_LENGTH)}…` : text
}

/** Returns the number of all messages, including those that weren't loaded. */
export const messageCountOf = ({ earlier = 0, messages }: LoadedConversation): number =>
  earlier + messages.length

/** Returns when a conversation last changed. Of two versions, the later one is valid. */
export const changedAt = ({ updatedAt = 0, createdAt, messages }: LoadedConversation): number =>
  Math.max(updatedAt, createdAt, messages.at(-1)?.timestamp ?? 0)

/** Returns a time for the next change that is later than the last one, even if the clock was set back. */
export const nextChangeAt = (conversation: LoadedConversation): number =>
  Math.max(Date.now(), changedAt(conversation) + 1)

/**
 * The difference between two versions of a conversation; its size doesn't depend on the conversation's length. Messages
 * are removed only by id, so that a window that has loaded only a part can't delete the others.
 */
export interface ConversationChange extends Omit<Conversation, 'messages'> {
  /** New and changed messages. */
  messages: ChatMessage[]
  /** The number of messages after the change. */
  messageCount: number
}

export function changeOf(
  before: LoadedConversation | undefined,
  conversation: LoadedConversation,
): ConversationChange {
  const { messages, earlier: _, ...fields } = conversation
  const known = new Set(before?.messages)
  return {
    ...fields,
    messages: messages.filter((message) => !known.has(message)),
    messageCount: messageCountOf(conversation),
  }
}

/**
 * Applies a change to the stored version, and keeps what other windows have added meanwhile. Returns undefined when the
 * stored version lacks messages that the change assumes.
 */
export function withChange(
  stored: Conversation | undefined,
  change: ConversationChange,
): Conversation | undefined {
  const { messages: changed, messageCount, ...fields } = change
  const joined = joinMessages(stored, { ...fields, messages: changed })
  const known = new Set(change.withdrawn)
  // The sender of the change still counts these messages.
  const unknownWithdrawn = stored?.withdrawn?.filter((id) => !known.has(id)) ?? []
  const unknownDropped = Math.max(0, (stored?.dropped?.count ?? 0) - (change.dropped?.count ?? 0))
  const count = joined.messages.length + unknownWithdrawn.length + unknownDropped
  return count < messageCount ? undefined : { ...fields, ...joined }
}

type Messages = Pick<LoadedConversation, 'messages' | 'withdrawn' | 'withdrawnParts' | 'dropped'>

/** Merges the messages of two versions. The later version wins; messages removed in either one are left out. */
export function joinMessages(former: Messages | undefined, later: Messages): Messages {
  const withdrawn = new Set([...(former?.withdrawn ?? []), ...(later.withdrawn ?? [])])
  const dropped =
    (former?.dropped?.until ?? 0) > (later.dropped?.until ?? 0) ? former?.dropped : later.dropped
  const isKept = (message: ChatMessage) => !dropped || !isDropped(message, dropped.until)
  const messages = withMessages(former?.messages ?? [], later.messages).filter(isKept)
  if (withdrawn.size === 0) return { messages, ...(dropped && { dropped }) }
  return {
    ...(dropped && { dropped }),
    withdrawn: [...withdrawn],
    withdrawnParts: joinParts([...(former?.withdrawnParts ?? []), ...(later.withdrawnParts ?? [])]),
    messages: messages.filter(({ id }) => !withdrawn.has(id)),
  }
}

export const isDropped = ({ isQuiet, timestamp }: ChatMessage, until: number): boolean =>
  isQuiet === true && timestamp <= until

/** Merges records of removed messages. A part that was restored in one version counts as restored. */
function joinParts(parts: WithdrawnPart[]): WithdrawnPart[] {
  const back = parts.filter(({ isBack }) => isBack)
  return [...new Map([...parts, ...back].map((part) => [part.id, part])).values()]
}

/** Returns the removed parts that can still be restored. */
export const openParts = ({ withdrawnParts = [] }: Pick<Conversation, 'withdrawnParts'>): WithdrawnPart[] =>
  withdrawnParts.filter(({ isBack }) => !isBack)

/** Removes all messages from an index on, and optionally adds others in their place. */
export const withdrawFrom = <Some extends LoadedConversation>(
  conversation: Some,
  at: number,
  instead: ChatMessage[] = [],
): Some => ({
  ...conversation,
  withdrawn: [...(conversation.withdrawn ?? []), ...conversation.messages.slice(at).map(({ id }) => id)],
  messages: [...conversation.messages.slice(0, at), ...instead],
})

/** Replaces the messages that exist already, and appends the others. */
function withMessages(before: ChatMessage[], changed: ChatMessage[]): ChatMessage[] {
  const known = new Set(before.map(({ id }) => id))
  const replacements = new Map(changed.map((message) => [message.id, message]))
  return [
    ...before.map((message) => replacements.get(message.id) ?? message),
    ...changed.filter(({ id }) => !known.has(id)),
  ]
}
