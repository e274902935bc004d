import { changeOf, type Conversation, type ConversationSummary } from '../../../shared/conversation'
import { browserList } from './browserListClient'
import { deleteOldCopy, readOldCopy } from './oldCopy'

const BATCH_SIZE = 20
/** Conversations with this many messages are copied one at a time, because copying blocks the page. */
const LONG = 500
/** The pause between batches, during which the page can respond. */
const PAUSE_MS = 50

/**
 * Ids of conversations whose latest version is only in the
 * browser's own list. They are removed when they are stored.
 */
export const onlyInBrowser = new Set<string>()

/**
 * Synchronizes the user-data folder and the browser's own list by ids and times. The version that was changed last wins,
 * because either place can have missed changes: the folder while it couldn't be written, the browser's list while
 * another browser was used. Returns the conversations that only the browser has; the copying continues in the
 * background.
 */
export async function exchangeWithBrowser(
  userKey: string,
  records: ConversationSummary[],
  deleted: string[],
): Promise<ConversationSummary[]> {
  const stamps = records.map(({ id, changedAt }) => ({ id, changedAt }))
  const { toPush, toPull } = await browserList.compare(userKey, stamps, deleted, readOldCopy(userKey))
  deleteOldCopy(userKey)
  for (const { id } of toPush) onlyInBrowser.add(id)
  const move = async () => {
    await inBatches(
      toPush.map(({ id }) => id),
      (ids) => pushConversations(userKey, ids),
    )
    await inBatches(toPull, (ids) => pullConversations(userKey, ids))
  }
  move().catch(() => {}) // the next start continues
  return toPush
}

async function pushConversations(userKey: string, ids: string[]): Promise<void> {
  const conversations = await browserList.read(userKey, ids)
  await Promise.all(
    conversations.map(async (conversation) => {
      if (!onlyInBrowser.has(conversation.id)) return
      await hostApi.conversations.change(userKey, changeOf(undefined, conversation))
      onlyInBrowser.delete(conversation.id)
    }),
  )
}

async function pullConversations(userKey: string, ids: string[]): Promise<void> {
  let read: Conversation[] = []
  // Read one at a time, so that a conversation that the user opens waits for one read at most.
  for (const id of ids) {
    const conversation = await hostApi.conversations.read(userKey, id)
    if (!conversation) continue
    read.push(conversation)
    if (conversation.messages.length < LONG) continue
    await browserList.storeNewer(userKey, read)
    read = []
  }
  await browserList.storeNewer(userKey, read)
}

async function inBatches(ids: string[], move: (ids: string[]) => Promise<void>): Promise<void> {
  for (let from = 0; from < ids.length; from += BATCH_SIZE) {
    await move(ids.slice(from, from + BATCH_SIZE))
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
  }
}
