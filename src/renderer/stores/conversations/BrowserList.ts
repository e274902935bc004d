import {
  changedAt,
  toConversationSummary,
  withChange,
  type Conversation,
  type ConversationChange,
  type ConversationSummary,
} from '../../../shared/conversation'
import { compareStores, type Stamp } from '../../storage/compareStores'
import { resultOf } from '../../storage/indexedDb'
import { pageDatabase } from '../../storage/pageDatabase'
import type { OldCopy } from './oldCopy'

type Edit = (list: Conversation[]) => Conversation[]

const MAX_OPENING_MS = 3000
const MIN_PAUSE_MS = 300
/** The pause between writes is this many times as long as the last write took. */
const PAUSE_FACTOR = 10
/** The database key of lists from versions without user accounts. */
const OWNERLESS = 'all'

/**
 * The browser's own copy of the conversations, with one value per user. It is used when the user-data folder
 * can't be written. Reading and writing it is slow, so a worker does that.
 */
export class BrowserList {
  private readonly database = pageDatabase('quorvel_chat_db', 'conversations', MAX_OPENING_MS)
  private readonly edits = new Map<string, Edit[]>()
  private isWaiting = false
  private pause = MIN_PAUSE_MS

  /**
   * Compares this copy with the user-data folder and removes
   * deleted conversations. Returns what each side lacks.
   */
  async compare(
    userKey: string,
    records: Stamp[],
    deleted: string[],
    oldCopy: OldCopy | null,
  ): Promise<{ toPush: ConversationSummary[]; toPull: string[] }> {
    const gone = new Set(deleted)
    const list = await this.edit(userKey, (stored) => {
      const list = withOldCopy(stored, oldCopy)
      return list.some(({ id }) => gone.has(id)) ? list.filter(({ id }) => !gone.has(id)) : list
    })
    const stamps = list.map((conversation) => ({ id: conversation.id, changedAt: changedAt(conversation) }))
    const { toPush, toPull } = compareStores(stamps, records, deleted)
    const pushed = new Set(toPush)
    return { toPush: list.filter(({ id }) => pushed.has(id)).map(toConversationSummary), toPull }
  }

  async read(userKey: string, ids: string[]): Promise<Conversation[]> {
    const wanted = new Set(ids)
    return (await this.edit(userKey, (list) => list)).filter(({ id }) => wanted.has(id))
  }

  /** Stores conversations from the user-data folder that are newer than the copies here. */
  storeNewer(userKey: string, conversations: Conversation[]): void {
    this.editSoon(userKey, (list) => withNewer(list, conversations))
  }

  change(userKey: string, change: ConversationChange): void {
    this.editSoon(userKey, (list) => {
      const changed = withChange(
        list.find(({ id }) => id === change.id),
        change,
      )
      return changed ? withNewer(list, [changed]) : list
    })
  }

  remove(userKey: string, ids: string[]): void {
    const gone = new Set(ids)
    this.editSoon(userKey, (list) => list.filter(({ id }) => !gone.has(id)))
  }

  private editSoon(userKey: string, edit: Edit): void {
    this.edits.set(userKey, [...(this.edits.get(userKey) ?? []), edit])
    this.writeLater()
  }

  private writeLater(): void {
    if (this.isWaiting || this.edits.size === 0) return
    this.isWaiting = true
    setTimeout(() => void this.write(), this.pause)
  }

  private async write(): Promise<void> {
    const start = performance.now()
    // Changes that fail are added again by the next comparison.
    for (const userKey of this.edits.keys()) await this.edit(userKey, (list) => list).catch(() => {})
    this.pause = Math.max(MIN_PAUSE_MS, PAUSE_FACTOR * (performance.now() - start))
    this.isWaiting = false
    this.writeLater()
  }

  /**
   * Applies all pending edits and one more in a single transaction,
   * so that windows don't overwrite each other's changes.
   */
  private edit(userKey: string, edit: Edit): Promise<Conversation[]> {
    const edits = [...(this.edits.get(userKey) ?? []), edit]
    this.edits.delete(userKey)
    return this.database.run('readwrite', async (store) => {
      const stored = await readList(store, userKey)
      const list = edits.reduce((list, edit) => edit(list), stored)
      if (list !== stored) store.put(list, `all:${userKey}`)
      return list
    })
  }
}

async function readList(store: IDBObjectStore, userKey: string): Promise<Conversation[]> {
  const own = asList(await resultOf(store.get(`all:${userKey}`)))
  if (own.length > 0) return own
  const ownerless = asList(await resultOf(store.get(OWNERLESS)))
  if (ownerless.length === 0) return own
  store.put(ownerless, `all:${userKey}`)
  store.delete(OWNERLESS)
  return ownerless
}

function withOldCopy(stored: Conversation[], copy: OldCopy | null): Conversation[] {
  if (!copy || (copy.isOwnerless && stored.length > 0)) return stored
  const kept = copy.removed.includes('*') ? [] : stored.filter(({ id }) => !copy.removed.includes(id))
  return withNewer(kept, copy.list)
}

/** Returns the list with the other conversations added, except those of which it has a newer version. */
function withNewer(list: Conversation[], others: Conversation[]): Conversation[] {
  const known = new Map(list.map((conversation) => [conversation.id, changedAt(conversation)]))
  const newer = others.filter((other) => changedAt(other) >= (known.get(other.id) ?? -Infinity))
  const replaced = new Map(newer.map((conversation) => [conversation.id, conversation]))
  return [
    ...newer.filter(({ id }) => !known.has(id)),
    ...list.map((conversation) => replaced.get(conversation.id) ?? conversation),
  ]
}

const asList = (value: unknown): Conversation[] => (Array.isArray(value) ? (value as Conversation[]) : [])
