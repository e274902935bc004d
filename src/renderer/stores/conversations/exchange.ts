import { changeOf, type Conversation, type ConversationSummary } from '../../../shared/conversation'
import { browserList } from './browserListClient'
import { dropFormerCopy, readFormerCopy } from './formerCopy'

const AT_ONCE = 20
/** With so many messages one is handed on by itself: the page stands still meanwhile. */
const LONG = 500
/** The page has other things to do. */
const PAUSE_MS = 50

/** What only the browser's own list holds in its latest version. Whoever stores one takes it out. */
export const onlyInBrowser = new Set<string>()

/**
 * Brings the records and the browser's own list into step, by ids and times: each takes what it lacks or has in an older
 * version. Answers what only the browser has; all of it moves in the background.
 */
export async function exchangeWithBrowser(
  userKey: string,
  records: ConversationSummary[],
  deleted: string[],
): Promise<ConversationSummary[]> {
  const stamps = records.map(({ id, changedAt }) => ({ id, changedAt }))
  const { toGive, toTake } = await browserList.compare(userKey, stamps, deleted, readFormerCopy(userKey))
  dropFormerCopy(userKey)
  for (const { id } of toGive) onlyInBrowser.add(id)
  const move = async () => {
    await inPortions(
      toGive.map(({ id }) => id),
      (ids) => give(userKey, ids),
    )
    await inPortions(toTake, (ids) => take(userKey, ids))
  }
  move().catch(() => {}) // the next start goes on
  return toGive
}

async function give(userKey: string, ids: string[]): Promise<void> {
  const conversations = await browserList.read(userKey, ids)
  await Promise.all(
    conversations.map(async (conversation) => {
      if (!onlyInBrowser.has(conversation.id)) return
      await hostApi.conversations.change(userKey, changeOf(undefined, conversation))
      onlyInBrowser.delete(conversation.id)
    }),
  )
}

async function take(userKey: string, ids: string[]): Promise<void> {
  let read: Conversation[] = []
  // One after the other: a conversation that the user opens meanwhile waits for one of them at most.
  for (const id of ids) {
    const conversation = await hostApi.conversations.read(userKey, id)
    if (!conversation) continue
    read.push(conversation)
    if (conversation.messages.length < LONG) continue
    await browserList.take(userKey, read)
    read = []
  }
  await browserList.take(userKey, read)
}

async function inPortions(ids: string[], move: (ids: string[]) => Promise<void>): Promise<void> {
  for (let from = 0; from < ids.length; from += AT_ONCE) {
    await move(ids.slice(from, from + AT_ONCE))
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
  }
}
