import { sendPageEvent } from '../../pageEvents'
import { getCurrentUser } from '../../services/session/authSession'
import type { Unsubscribe } from '../../../shared/result'
import { answerOf } from '../../storage/indexedDb'
import { pageDatabase } from '../../storage/pageDatabase'
import {
  adoptOwnerlessCopy,
  dropFallback,
  readFallback,
  removeFromFallback,
  withFallback,
  writeFallback,
} from './conversationFallback'
import { sameContent, sameRecords, withOwnChanges, type Conversation } from './conversation'
import { removeSetting } from '../../storage/settingsDb'

const SAVE_DELAY_MS = 300
const OWNERLESS = 'all'

const database = pageDatabase('quorvel_chat_db', 'conversations', 3000)
/** Records that are in the database as they are; any other record holds a change of this page. */
const stored = new WeakSet<Conversation>()
/** Whose a conversation is, by id: it stays theirs when somebody else signs in. */
const owners = new Map<string, string>()
const deleted = new Set<string>()
/** By user, while it is under way: who asks meanwhile gets the same records, not a second copy of all of them. */
const reads = new Map<string, Promise<Conversation[]>>()

const conversationsUserKey = () => getCurrentUser()?.id ?? 'anonymous'
const databaseKey = (userKey: string) => `all:${userKey}`
const isChanged = (conversation: Conversation) => !stored.has(conversation) && !deleted.has(conversation.id)

/**
 * The signed-in user's conversations. Who shows a list hands it over as `shown`: what it holds that is not stored
 * yet, such as an answer still coming in, stays as it is.
 */
export async function loadConversations(shown: Conversation[] = []): Promise<Conversation[]> {
  await pendingConversationsSave.write()
  const userKey = conversationsUserKey()
  const read =
    reads.get(userKey) ?? changeStored(userKey, (list) => list).finally(() => reads.delete(userKey))
  reads.set(userKey, read)
  const list = await read.catch(() => loadConversationsFromLocalStorage())
  return withOwnChanges(list, ownedBy(userKey, shown), isChanged)
}

/** What was kept outside the database, for a first look before it answers. */
function loadConversationsFromLocalStorage(): Conversation[] {
  const userKey = conversationsUserKey()
  adoptOwnerlessCopy(userKey)
  const list = readFallback(userKey)?.list ?? []
  for (const { id } of list) owners.set(id, userKey)
  return list
}

/** Stores what this page added or changed. Only `deleteConversation` and `clearAllConversations` remove. */
export async function saveConversations(list: Conversation[]): Promise<void> {
  noteOwner(list)
  for (const userKey of new Set(list.filter(isChanged).map(ownerOf))) {
    const own = ownedBy(userKey, list)
    await changeStored(userKey, (before) =>
      withOwnChanges(before, own, (one, inStore) => isChanged(one) && !sameContent(one, inStore)).filter(
        hasMessages,
      ),
    ).catch(() => keepOutsideDatabase(userKey, own))
  }
}

/** The queue of whoever shows the list: the latest list is saved a moment after the first change. */
export const pendingConversationsSave = {
  list: null as Conversation[] | null,
  timer: undefined as ReturnType<typeof setTimeout> | undefined,
  writer: null as Promise<void> | null,

  /** Takes the whole list, also what has no messages: it is not stored, or not any more. */
  set(list: Conversation[]): void {
    noteOwner(list)
    this.list = list
    if (!this.writer) this.timer ??= setTimeout(() => void this.write(), SAVE_DELAY_MS)
  },

  /** Settles when nothing waits any more. */
  write(): Promise<void> {
    clearTimeout(this.timer)
    this.timer = undefined
    this.writer ??= this.writeAll().finally(() => {
      this.writer = null
      if (this.list) this.set(this.list)
    })
    return this.writer
  },

  async writeAll(): Promise<void> {
    while (this.list) {
      const list: Conversation[] = this.list
      await saveConversations(list)
      if (this.list === list) this.list = null
    }
  },
}

export async function deleteConversation(id: string): Promise<void> {
  const userKey = owners.get(id) ?? conversationsUserKey()
  deleted.add(id)
  await changeStored(userKey, (list) => list.filter((conversation) => conversation.id !== id)).catch(() =>
    removeFromFallback(userKey, id),
  )
  if (getLastActiveConversationId() === id) clearLastActiveConversationId()
  announce([id])
}

export async function clearAllConversations(): Promise<void> {
  const userKey = conversationsUserKey()
  pendingConversationsSave.list = null
  await pendingConversationsSave.writer
  removeSetting(`quorvel_plans:${userKey}`)
  const copy = readFallback(userKey)
  await database
    .run('readwrite', async (store) => {
      store.delete(databaseKey(userKey))
      store.delete(OWNERLESS)
    })
    .then(
      () => dropFallback(userKey, copy),
      () => removeFromFallback(userKey),
    )
  clearLastActiveConversationId()
  announce()
}

export const lastActiveConversationKey = () => `quorvel_last_active_conv:${conversationsUserKey()}`

export const getLastActiveConversationId = () => localStorage.getItem(lastActiveConversationKey())

export const clearLastActiveConversationId = () => localStorage.removeItem(lastActiveConversationKey())

/** Reads, changes and writes a user's list in one transaction, so that no window undoes what another has done. */
async function changeStored(
  userKey: string,
  change: (list: Conversation[]) => Conversation[],
): Promise<Conversation[]> {
  const { list, copy, isWritten } = await database.run('readwrite', async (store) => {
    const before = await readList(store, userKey)
    const copy = readFallback(userKey)
    const list = change(withFallback(before, copy))
    const isWritten = !sameRecords(list, before)
    if (isWritten) store.put(list, databaseKey(userKey))
    return { list, copy, isWritten }
  })
  dropFallback(userKey, copy)
  for (const conversation of list) {
    stored.add(conversation)
    owners.set(conversation.id, userKey)
  }
  if (isWritten) announce()
  return list
}

async function readList(store: IDBObjectStore, userKey: string): Promise<Conversation[]> {
  const own = asList(await answerOf(store.get(databaseKey(userKey))))
  if (own.length > 0) return own
  const ownerless = asList(await answerOf(store.get(OWNERLESS)))
  if (ownerless.length === 0) {
    adoptOwnerlessCopy(userKey)
    return own
  }
  store.put(ownerless, databaseKey(userKey))
  store.delete(OWNERLESS)
  return ownerless
}

function keepOutsideDatabase(userKey: string, own: Conversation[]): void {
  const copy = readFallback(userKey)
  const list = withOwnChanges(copy?.list ?? [], own, ({ id }) => !deleted.has(id)).filter(hasMessages)
  if (!writeFallback(userKey, list, copy?.removed ?? [])) {
    console.error('[Conversations] 对话未能保存：数据库不可用，备用存储已满')
  }
}

/** New conversations belong to the user of those they stand among. */
function noteOwner(list: Conversation[]): void {
  const known = list.find(({ id }) => owners.has(id))
  const userKey = known ? ownerOf(known) : conversationsUserKey()
  for (const { id } of list) if (!owners.has(id)) owners.set(id, userKey)
}

const ownerOf = ({ id }: Conversation): string => owners.get(id) ?? conversationsUserKey()
const ownedBy = (userKey: string, list: Conversation[]) =>
  list.filter((conversation) => ownerOf(conversation) === userKey)
const hasMessages = (conversation: Conversation) => conversation.messages.length > 0
const asList = (value: unknown): Conversation[] => (Array.isArray(value) ? (value as Conversation[]) : [])

const listeners = new Set<() => void>()
const windows =
  typeof BroadcastChannel === 'undefined' ? undefined : new BroadcastChannel('quorvel_conversations')

/** Tells of every change of what is stored, whichever window made it. */
export function subscribeConversations(listener: () => void): Unsubscribe {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function announce(deletedIds: string[] = []): void {
  windows?.postMessage(deletedIds)
  for (const listener of listeners) listener()
}

windows?.addEventListener('message', ({ data }: MessageEvent<string[]>) => {
  for (const conversationId of data) {
    deleted.add(conversationId)
    sendPageEvent('conversation:deleted', { conversationId })
  }
  sendPageEvent('conversations:updated')
  for (const listener of listeners) listener()
})

/** A page that goes away may not live to see the database answer. */
window.addEventListener('pagehide', () => {
  const unsaved = (pendingConversationsSave.list ?? []).filter(isChanged)
  for (const userKey of new Set(unsaved.map(ownerOf))) keepOutsideDatabase(userKey, ownedBy(userKey, unsaved))
})
