import { create } from 'zustand'
import {
  changeOf,
  joinMessages,
  nextChangeAt,
  toConversationSummary,
  type ChatMessage,
  type Conversation,
  type ConversationPart,
  type ConversationSummary,
} from '../../../shared/conversation'
import { fetchRemoteConversations } from '../../services/hostedChat/fetchRemoteConversations'
import { currentUserKey } from '../../services/session/currentUserKey'
import { storeWithRetry } from '../../storage/storeWithRetry'
import { removeSetting } from '../../storage/settingsDb'
import { forgetArtifactsOf } from '../artifacts/artifacts'
import { unloadTasksOf, updateEndedTasks } from '../tasks/useTaskStore'
import { browserList } from './browserListClient'
import { exchangeWithBrowser, onlyInBrowser } from './exchange'
import { MESSAGES_AT_ONCE, takeFirstList, takeLastConversation } from './firstConversations'
import { clearLastActiveConversationId, getLastActiveConversationId } from './lastActive'

const MAX_WAIT_MS = 2000
/** The number of messages to read at once when many are needed. */
const MAX_MESSAGES_PER_READ = 300
/** The number of messages to read at once from the beginning of a conversation, for which its whole file is read. */
const MESSAGES_FROM_START = 2000

interface ConversationStore {
  /** Summaries of the signed-in user's conversations; null until they have been read. */
  summaries: ConversationSummary[] | null
  /**
   * Conversations that were opened or created in this window. Their earlier messages are loaded on demand.
   */
  opened: Partial<Record<string, ConversationPart>>
}

/**
 * The conversations that this window has loaded. Each change is stored immediately in the user-data folder,
 * which all windows and browsers share, and in the browser's own list.
 */
export const useConversationStore = create<ConversationStore>()(() => ({ summaries: null, opened: {} }))
const { getState, setState } = useConversationStore

/** The owners of the conversations, by conversation id. They stay the same when another user signs in. */
const owners = new Map<string, string>()
/** The opened conversations as they were last read or stored. */
const stored = new Map<string, ConversationPart>()

const ownerOf = (id: string) => owners.get(id) ?? currentUserKey()

export const conversationById = (id: string): ConversationPart | undefined => getState().opened[id]

/** Loads the summaries of the signed-in user's conversations. */
export async function loadConversations(): Promise<void> {
  const userKey = currentUserKey()
  setState({ summaries: null })
  const listed = takeFirstList(userKey) ?? hostApi.conversations.list(userKey)
  // The browser's own list may have some.
  const { conversations, deleted } = await listed.catch(() => ({ conversations: [], deleted: [] }))
  const hasSome = conversations.length > 0
  if (hasSome) setState({ summaries: conversations })
  const exchange = exchangeWithBrowser(userKey, conversations, deleted)
    .catch(() => [])
    .then((newer) => {
      if (userKey !== currentUserKey()) return
      setState(({ summaries }) => ({ summaries: withSummaries(summaries ?? [], newer) }))
      for (const { id } of newer) if (conversationById(id)) readAgain(id)
    })
  if (!hasSome) await exchange
}

/** Adds conversations that are stored in the cloud service. */
export async function importRemoteConversations(): Promise<void> {
  const userKey = currentUserKey()
  const remote = await fetchRemoteConversations()
  const imported = remote.length > 0 ? await hostApi.conversations.takeOver(userKey, remote) : []
  if (userKey !== currentUserKey()) return
  setState(({ summaries }) => ({ summaries: summaries && withSummaries(summaries, imported) }))
  for (const { id } of imported) if (conversationById(id)) readAgain(id)
}

/** Loads the end of a conversation, unless it is already loaded. */
export async function openConversation(id: string): Promise<ConversationPart | undefined> {
  const known = conversationById(id)
  if (known || !id) return known
  const found = await read(id, -MESSAGES_AT_ONCE)
  if (found && !conversationById(id)) show(found)
  return conversationById(id)
}

/** Loads more of an opened conversation's earlier messages. Returns whether there were any. */
export const readEarlier = (id: string, atOnce = MESSAGES_AT_ONCE): Promise<boolean> =>
  enqueue(() => loadEarlier(id, atOnce))

async function loadEarlier(id: string, atOnce: number): Promise<boolean> {
  const end = conversationById(id)?.earlier ?? 0
  const start = Math.max(0, end - atOnce)
  const part = end > 0 && (await hostApi.conversations.readPart(ownerOf(id), id, start, end))
  if (!part) return false
  const withPart = (conversation?: ConversationPart) =>
    conversation?.earlier === end
      ? { ...conversation, earlier: start, ...joinMessages(part, conversation) }
      : conversation
  const [known, shown] = [withPart(stored.get(id)), withPart(conversationById(id))]
  if (known) stored.set(id, known)
  if (shown) show(shown)
  return true
}

/** Loads earlier messages of an opened conversation until `isEnough` returns true or all are loaded. */
export async function readWhole(
  id: string,
  isEnough: (messages: ChatMessage[]) => boolean,
): Promise<ConversationPart | undefined> {
  while (!isEnough(conversationById(id)?.messages ?? []) && (await readEarlier(id, MAX_MESSAGES_PER_READ)));
  return conversationById(id)
}

/**
 * Yields all messages of an opened conversation in batches,
 * from the beginning, without adding them to the store.
 */
export async function* messagesOf(id: string): AsyncGenerator<ChatMessage[]> {
  const { earlier = 0, messages = [] } = conversationById(id) ?? {}
  for (let from = 0; from < earlier; from += MESSAGES_FROM_START) {
    const to = Math.min(from + MESSAGES_FROM_START, earlier)
    const part = await hostApi.conversations.readPart(ownerOf(id), id, from, to)
    if (!part) throw new Error('对话已被删除')
    yield part.messages
  }
  yield messages
}

/** Searches a conversation for a message, from the end. */
export async function findMessage(
  id: string,
  isWanted: (message: ChatMessage) => boolean,
): Promise<ChatMessage | undefined> {
  for (let conversation = await openConversation(id); conversation; conversation = conversationById(id)) {
    const found = conversation.messages.findLast(isWanted)
    if (found || !(await readEarlier(id))) return found
  }
  return undefined
}

/** Ids of conversations in which a message is being sent. */
export const sendingIn = new Set<string>()

/** Returns a conversation without messages in which none is being sent. */
export const unusedConversation = (): ConversationPart | undefined =>
  Object.values(getState().opened).find(
    (conversation) =>
      conversation?.messages.length === 0 && !owners.has(conversation.id) && !sendingIn.has(conversation.id),
  )

/** Opens a new conversation. It is stored with its first message. */
export const beginConversation = (conversation: Conversation): void => show({ ...conversation, earlier: 0 })

/**
 * Creates a conversation and returns its id. Unlike the usual new conversation, there may be several of them.
 */
export function createConversation(fields: Omit<Conversation, 'id' | 'createdAt' | 'messages'>): string {
  let createdAt = Date.now()
  while (conversationById(`conv-${createdAt}`)) createdAt++ // several may be created in the same millisecond
  const id = `conv-${createdAt}`
  beginConversation({ ...fields, id, createdAt, messages: [] })
  return id
}

type Edit = (conversation: ConversationPart) => ConversationPart

export function changeConversation(id: string, change: Edit): void {
  const before = conversationById(id)
  if (!before) return
  const changed = { ...change(before), updatedAt: nextChangeAt(before) }
  show(changed)
  if (changed.messages.length === 0 && !changed.withdrawn) return
  owners.set(id, ownerOf(id))
  list(changed)
  storeWithRetry(`conversation ${id}`, async () => {
    const latest = conversationById(id)
    if (latest) await store(latest)
  })
}

/**
 * Changes a conversation like `changeConversation`, but shows the change only after it has been stored, or
 * after a time limit.
 */
export async function changeOnceStored(id: string, change: Edit): Promise<void> {
  const before = conversationById(id)
  if (!before) return
  const changed = { ...change(before), updatedAt: nextChangeAt(before) }
  owners.set(id, ownerOf(id))
  const isSafe = await Promise.race([
    store(changed).then(
      () => true,
      () => false,
    ),
    new Promise((resolve) => setTimeout(resolve, MAX_WAIT_MS, false)),
  ])
  if (!isSafe || conversationById(id) !== before) return changeConversation(id, change)
  show(changed)
  list(changed)
}

export const changeMessageIn = (
  conversationId: string,
  id: string,
  change: (message: ChatMessage) => ChatMessage,
): void =>
  changeConversation(conversationId, (conversation) => ({
    ...conversation,
    messages: conversation.messages.map((message) => (message.id === id ? change(message) : message)),
  }))

export async function deleteConversation(id: string): Promise<void> {
  await deleteAll(ownerOf(id), [id])
}

/** Deletes all conversations except `openId`. */
export async function clearAllConversations(openId?: string): Promise<void> {
  const userKey = currentUserKey()
  removeSetting(`quorvel_plans:${userKey}`) // stored by earlier versions
  await deleteAll(
    userKey,
    (getState().summaries ?? []).flatMap(({ id }) => (id === openId ? [] : id)),
  )
}

async function store(conversation: ConversationPart): Promise<void> {
  const { id } = conversation
  const userKey = ownerOf(id)
  const change = changeOf(stored.get(id), conversation)
  void browserList.change(userKey, change).catch(() => {}) // the next start repairs the browser's list
  let result = await hostApi.conversations.change(userKey, change)
  if (result === 'incomplete')
    result = await hostApi.conversations.change(
      userKey,
      changeOf(undefined, await withStoredMessages(userKey, conversation)),
    )
  if (result === 'deleted') return forget([id])
  onlyInBrowser.delete(id)
  stored.set(id, conversation)
  notifyWindows({ userKey, changed: toConversationSummary(conversation) })
}

/**
 * Adds messages that the user-data folder has lost and this
 * window has not loaded. The browser's own list usually has them.
 */
async function withStoredMessages(
  userKey: string,
  conversation: ConversationPart,
): Promise<ConversationPart> {
  const [kept] = await browserList.read(userKey, [conversation.id]).catch(() => [])
  return { ...conversation, earlier: 0, ...joinMessages(kept, conversation) }
}

async function deleteAll(userKey: string, ids: string[]): Promise<void> {
  await hostApi.conversations.delete(userKey, ids)
  void browserList.remove(userKey, ids).catch(() => {})
  void forgetArtifactsOf(ids)
  forget(ids)
  notifyWindows({ userKey, deleted: ids })
}

/** Reads the stored conversation from a message index on. */
async function read(id: string, from: number): Promise<ConversationPart | undefined> {
  const userKey = ownerOf(id)
  if (onlyInBrowser.has(id)) {
    const [whole] = await browserList.read(userKey, [id])
    return whole && { ...whole, earlier: 0 }
  }
  const found = await (takeLastConversation(userKey, id) ?? hostApi.conversations.readPart(userKey, id, from))
  if (!found) return undefined
  owners.set(id, userKey)
  stored.set(id, found)
  return found
}

let lastTurn: Promise<unknown> = Promise.resolve()

/** Runs reads one after another, so that their results are added in the right order. */
function enqueue<Answer>(take: () => Promise<Answer>): Promise<Answer> {
  const turn = lastTurn.then(take)
  lastTurn = turn.catch(() => {}) // the caller handles the error
  return turn
}

const readAgain = (id: string): void => {
  enqueue(() => mergeLatest(id))
    .then(() => updateEndedTasks(conversationById(id)?.messages ?? []))
    .catch(() => {}) // the next change reads the conversation again
}

/** Merges changes of other windows with those that this window has not stored yet. */
async function mergeLatest(id: string): Promise<void> {
  const before = stored.get(id)
  let latest = await read(id, conversationById(id)?.earlier ?? 0)
  // All messages that were loaded here have been withdrawn.
  if (latest?.messages.length === 0) latest = await read(id, -MESSAGES_AT_ONCE)
  const shown = conversationById(id)
  if (!latest || !shown) return
  if (shown === before) return show(latest)
  const joined = joinMessages(latest, { ...shown, messages: changeOf(before, shown).messages })
  const { messages: own } = joinMessages(shown, { withdrawn: joined.withdrawn, messages: [] })
  if (latest.earlier + joined.messages.length >= shown.earlier + own.length)
    show({ ...shown, earlier: latest.earlier, ...joined })
}

function forget(ids: string[]): void {
  for (const id of ids) {
    stored.delete(id)
    onlyInBrowser.delete(id)
  }
  const gone = new Set(ids)
  setState(({ summaries, opened }) => ({
    summaries: summaries?.filter(({ id }) => !gone.has(id)) ?? null,
    opened: Object.fromEntries(Object.entries(opened).filter(([id]) => !gone.has(id))),
  }))
  unloadTasksOf(ids)
  if (gone.has(getLastActiveConversationId() ?? '')) clearLastActiveConversationId()
}

const show = (conversation: ConversationPart): void =>
  setState(({ opened }) => ({ opened: { ...opened, [conversation.id]: conversation } }))

function list(conversation: ConversationPart): void {
  if (ownerOf(conversation.id) !== currentUserKey()) return
  listSummary(toConversationSummary(conversation))
}

const listSummary = (summary: ConversationSummary): void =>
  setState(({ summaries }) => ({ summaries: summaries && withSummaries(summaries, [summary]) }))

const withSummaries = (known: ConversationSummary[], newer: ConversationSummary[]): ConversationSummary[] => [
  ...new Map([...known, ...newer].map((summary) => [summary.id, summary])).values(),
]

type WindowMessage = { userKey: string } & ({ changed: ConversationSummary } | { deleted: string[] })

/** A channel to the program's other windows. */
const windows =
  typeof BroadcastChannel === 'undefined' ? undefined : new BroadcastChannel('quorvel_conversations')
const notifyWindows = (news: WindowMessage) => windows?.postMessage(news)

windows?.addEventListener('message', ({ data }: MessageEvent<WindowMessage>) => {
  if ('deleted' in data) return forget(data.deleted)
  const { changed, userKey } = data
  if (userKey === currentUserKey()) listSummary(changed)
  if (conversationById(changed.id)) readAgain(changed.id)
})
