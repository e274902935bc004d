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
import { keepStored } from '../../storage/keepStored'
import { removeSetting } from '../../storage/settingsDb'
import { forgetTasksOf, takeEnds } from '../tasks/useTaskStore'
import { browserList } from './browserListClient'
import { exchangeWithBrowser, onlyInBrowser } from './exchange'
import { MESSAGES_AT_ONCE, takeFirstList, takeLastConversation } from './firstConversations'
import { clearLastActiveConversationId, getLastActiveConversationId } from './lastActive'

const LONGEST_WAIT_MS = 2000
/** For whoever needs more of them. */
const MANY_AT_ONCE = 300

interface ConversationStore {
  /** Of the signed-in user, in short. None until they have been read. */
  summaries: ConversationSummary[] | null
  /** Those that were opened or begun in this window, from the end as far back as somebody looked. */
  opened: Partial<Record<string, ConversationPart>>
}

/**
 * The conversations as this window knows them. Every change goes at once to the records in the user-data folder, which
 * all windows and browsers share, and to the list that the browser keeps itself.
 */
export const useConversationStore = create<ConversationStore>()(() => ({ summaries: null, opened: {} }))
const { getState, setState } = useConversationStore

/** Whose a conversation is: it stays theirs when somebody else signs in. */
const owners = new Map<string, string>()
/** The opened ones as the records have them. */
const stored = new Map<string, ConversationPart>()

const ownerOf = (id: string) => owners.get(id) ?? currentUserKey()

export const conversationById = (id: string): ConversationPart | undefined => getState().opened[id]

/** Reads in short what the signed-in user has. */
export async function loadConversations(): Promise<void> {
  const userKey = currentUserKey()
  setState({ summaries: null })
  const listed = takeFirstList(userKey) ?? hostApi.conversations.list(userKey)
  const { conversations, deleted } = await listed.catch(() => ({ conversations: [], deleted: [] })) // the browser may have some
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

/** Joins what the cloud service has of them. */
export async function takeRemoteConversations(): Promise<void> {
  const userKey = currentUserKey()
  const remote = await fetchRemoteConversations()
  const taken = remote.length > 0 ? await hostApi.conversations.takeOver(userKey, remote) : []
  if (userKey !== currentUserKey()) return
  setState(({ summaries }) => ({ summaries: summaries && withSummaries(summaries, taken) }))
  for (const { id } of taken) if (conversationById(id)) readAgain(id)
}

/** Reads the end of one, unless this window has it. */
export async function openConversation(id: string): Promise<ConversationPart | undefined> {
  const known = conversationById(id)
  if (known || !id) return known
  const found = await read(id, -MESSAGES_AT_ONCE)
  if (found && !conversationById(id)) show(found)
  return conversationById(id)
}

/** Reads some more of an opened one, from before the messages that are here. Answers whether there was more. */
export const readEarlier = (id: string, atOnce = MESSAGES_AT_ONCE): Promise<boolean> =>
  inTurn(() => takeEarlier(id, atOnce))

async function takeEarlier(id: string, atOnce: number): Promise<boolean> {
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

/** As much of an opened one's end as is enough, if need be all of it: as a rule only the last has been read. */
export async function readWhole(
  id: string,
  isEnough: (messages: ChatMessage[]) => boolean,
): Promise<ConversationPart | undefined> {
  while (!isEnough(conversationById(id)?.messages ?? []) && (await readEarlier(id, MANY_AT_ONCE)));
  return conversationById(id)
}

/** All that was said in an opened one, from the beginning, some at a time. Nothing of it is drawn. */
export async function* messagesOf(id: string): AsyncGenerator<ChatMessage[]> {
  const { earlier = 0, messages = [] } = conversationById(id) ?? {}
  for (let from = 0; from < earlier; from += MANY_AT_ONCE) {
    const to = Math.min(from + MANY_AT_ONCE, earlier)
    const part = await hostApi.conversations.readPart(ownerOf(id), id, from, to)
    if (!part) throw new Error('对话已被删除')
    yield part.messages
  }
  yield messages
}

/** Looks through all of a conversation, from the end. */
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

/** Conversations in which something is being sent right now. */
export const sendingIn = new Set<string>()

/** One in which nothing was said, nor is about to be. */
export const unusedConversation = (): ConversationPart | undefined =>
  Object.values(getState().opened).find(
    (conversation) =>
      conversation?.messages.length === 0 && !owners.has(conversation.id) && !sendingIn.has(conversation.id),
  )

/** A new one is stored once something has been said in it. */
export const beginConversation = (conversation: Conversation): void => show({ ...conversation, earlier: 0 })

/** Begins one that need not be the window's only new one, and answers its id. */
export function beginAnother(fields: Omit<Conversation, 'id' | 'createdAt' | 'messages'>): string {
  let createdAt = Date.now()
  while (conversationById(`conv-${createdAt}`)) createdAt++ // several may begin at once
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
  keepStored(`conversation ${id}`, async () => {
    const latest = conversationById(id)
    if (latest) await store(latest)
  })
}

/** The same for what is said: it is seen once it is safe, or when that takes long. */
export async function sayInConversation(id: string, change: Edit): Promise<void> {
  const before = conversationById(id)
  if (!before) return
  const changed = { ...change(before), updatedAt: nextChangeAt(before) }
  owners.set(id, ownerOf(id))
  const isSafe = await Promise.race([
    store(changed).then(
      () => true,
      () => false,
    ),
    new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_MS, false)),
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

/** All but the one that is being looked at. */
export async function clearAllConversations(openId?: string): Promise<void> {
  const userKey = currentUserKey()
  removeSetting(`quorvel_plans:${userKey}`)
  await deleteAll(
    userKey,
    (getState().summaries ?? []).flatMap(({ id }) => (id === openId ? [] : id)),
  )
}

async function store(conversation: ConversationPart): Promise<void> {
  const { id } = conversation
  const userKey = ownerOf(id)
  const change = changeOf(stored.get(id), conversation)
  void browserList.change(userKey, change).catch(() => {}) // it catches up at the next start
  let answer = await hostApi.conversations.change(userKey, change)
  if (answer === 'incomplete')
    answer = await hostApi.conversations.change(
      userKey,
      changeOf(undefined, await withAllKept(userKey, conversation)),
    )
  if (answer === 'deleted') return forget([id])
  onlyInBrowser.delete(id)
  stored.set(id, conversation)
  tellWindows({ userKey, changed: toConversationSummary(conversation) })
}

/** What the records have lost may never have been read here. The browser's own list has it as a rule. */
async function withAllKept(userKey: string, conversation: ConversationPart): Promise<ConversationPart> {
  const [kept] = await browserList.read(userKey, [conversation.id]).catch(() => [])
  return { ...conversation, earlier: 0, ...joinMessages(kept, conversation) }
}

async function deleteAll(userKey: string, ids: string[]): Promise<void> {
  await hostApi.conversations.delete(userKey, ids)
  void browserList.remove(userKey, ids).catch(() => {})
  forget(ids)
  tellWindows({ userKey, deleted: ids })
}

/** As the records have it from a place on. */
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

/** What is read of the opened ones is joined to them in the order in which it was asked for. */
function inTurn<Answer>(take: () => Promise<Answer>): Promise<Answer> {
  const turn = lastTurn.then(take)
  lastTurn = turn.catch(() => {}) // whoever asked is told
  return turn
}

const readAgain = (id: string): void => {
  inTurn(() => takeLatest(id))
    .then(() => takeEnds(conversationById(id)?.messages ?? []))
    .catch(() => {}) // the next change is another occasion
}

/** Takes over what another window has changed, beside what is not stored yet here. */
async function takeLatest(id: string): Promise<void> {
  const before = stored.get(id)
  let latest = await read(id, conversationById(id)?.earlier ?? 0)
  if (latest?.messages.length === 0) latest = await read(id, -MESSAGES_AT_ONCE) // all that was read here is taken back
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
  forgetTasksOf(ids)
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

type News = { userKey: string } & ({ changed: ConversationSummary } | { deleted: string[] })

/** The program's other windows. */
const windows =
  typeof BroadcastChannel === 'undefined' ? undefined : new BroadcastChannel('quorvel_conversations')
const tellWindows = (news: News) => windows?.postMessage(news)

windows?.addEventListener('message', ({ data }: MessageEvent<News>) => {
  if ('deleted' in data) return forget(data.deleted)
  const { changed, userKey } = data
  if (userKey === currentUserKey()) listSummary(changed)
  if (conversationById(changed.id)) readAgain(changed.id)
})
