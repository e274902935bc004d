import {
  lastingId,
  openParts,
  taskIdOf,
  withdrawFrom,
  type ChatMessage,
  type ConversationPart,
  type WithdrawnPart,
} from '../../../shared/conversation'
import { checkpointStore, type StoredCheckpoint } from '../tasks/checkpointStore'
import { unloadTasks } from '../tasks/useTaskStore'
import { changeConversation, conversationById, readEarlier } from './conversationStore'

const COLLECTION = 'withdrawn_messages'

/** A file change that was undone when messages were withdrawn. */
export interface UndoneFile {
  taskId: string
  path: string
  backupId: string
}

/**
 * Withdraws a message and all after it, and inserts others in their place. Returns what can be restored;
 * undefined if the conversation has changed meanwhile.
 */
export async function withdraw(
  conversationId: string,
  messageId: string,
  instead: ChatMessage[] = [],
  undone: UndoneFile[] = [],
): Promise<WithdrawnPart | undefined> {
  const isFirst = conversationById(conversationId)?.messages[0]?.id === messageId
  if (isFirst) await readEarlier(conversationId) // the position is stored as the id of the previous message
  const placeIn = ({ messages }: ConversationPart) => messages.findIndex(({ id }) => id === messageId)
  return replace(conversationId, { placeIn, instead, undone })
}

/** Returns the file changes that were undone together with the withdrawal. */
export async function undoneWith(part: WithdrawnPart): Promise<UndoneFile[]> {
  const record = await hostApi.database.findById(COLLECTION, part.id)
  return (record?.undone ?? []) as UndoneFile[]
}

/** Returns the messages that are now in the place of withdrawn ones. */
export function messagesInstead(conversationId: string, { after }: WithdrawnPart): ChatMessage[] {
  const { messages = [] } = conversationById(conversationId) ?? {}
  const at = placeAfter(messages, after)
  return at < 0 ? [] : messages.slice(at)
}

interface Restoration {
  /** The messages in their place can't be restored later. */
  isWorthless?: boolean
  /** The file changes of the messages in their place that have been undone. */
  undone?: UndoneFile[]
}

/** Restores withdrawn messages and returns them. The messages in their place are withdrawn. */
export async function restoreWithdrawn(
  conversationId: string,
  part: WithdrawnPart,
  { isWorthless, undone }: Restoration = {},
): Promise<ChatMessage[]> {
  const record = await hostApi.database.findById(COLLECTION, part.id)
  if (!record) throw new Error('这些消息已经不在了')
  const now = Date.now()
  const instead = (record.messages as ChatMessage[]).map((message) => ({
    ...message,
    id: `${lastingId(message)}~${now}`,
  }))
  const placeIn = (conversation: ConversationPart) =>
    openParts(conversation).some(({ id }) => id === part.id)
      ? placeAfter(conversation.messages, part.after)
      : -1
  const checkpoints = (record.checkpoints ?? []) as StoredCheckpoint[]
  const replacement = { placeIn, instead, returning: part, isWorthless, checkpoints, undone }
  return (await replace(conversationId, replacement)) ? instead : []
}

const placeAfter = (messages: ChatMessage[], after: string): number =>
  after === '' ? 0 : messages.findIndex((message) => lastingId(message) === after) + 1 || -1

interface Replacement {
  /** Returns the index of the first message to withdraw; -1 if the place no longer exists. */
  placeIn(conversation: ConversationPart): number
  instead: ChatMessage[]
  returning?: WithdrawnPart
  isWorthless?: boolean
  undone?: UndoneFile[]
  /** From which the tasks that come back can go on. */
  checkpoints?: StoredCheckpoint[]
}

/** Replaces messages. They are stored separately first, so that a crash doesn't lose them. */
async function replace(
  conversationId: string,
  { placeIn, instead, returning, isWorthless, checkpoints = [], undone = [] }: Replacement,
): Promise<WithdrawnPart | undefined> {
  const before = conversationById(conversationId)
  const at = before ? placeIn(before) : -1
  if (!before || at < 0) return undefined
  const messages = before.messages.slice(at)
  const part: WithdrawnPart = {
    id: crypto.randomUUID(),
    after: at > 0 ? lastingId(before.messages[at - 1]!) : '',
    count: messages.length,
    isAnswer: messages[0]?.role === 'assistant',
    withdrawnAt: Date.now(),
  }
  const taskIds = messages.flatMap((message) => taskIdOf(message) ?? [])
  const gone = await checkpointStore.ofTasks(conversationId, taskIds)
  if (messages.length > 0)
    await hostApi.database.create(
      COLLECTION,
      {
        ...{ id: part.id, conversationId, messages },
        ...(gone.length > 0 && { checkpoints: gone }),
        ...(undone.length > 0 && { undone }),
      },
      [],
    )
  const now = conversationById(conversationId)
  if (!now || placeIn(now) !== at || now.messages.at(-1)?.id !== before.messages.at(-1)?.id) return undefined
  changeConversation(conversationId, (conversation) => ({
    ...withdrawFrom(conversation, at, instead),
    withdrawnParts: [
      ...(conversation.withdrawnParts ?? []).map((known) =>
        known.id === returning?.id ? { ...known, isBack: true as const } : known,
      ),
      ...(messages.length === 0 || isWorthless ? [] : [part]),
    ],
  }))
  unloadTasks(taskIds)
  void checkpointStore.exchange(conversationId, { gone, returning: checkpoints })
  return part
}
