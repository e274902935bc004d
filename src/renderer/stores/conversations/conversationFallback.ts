import { parseList } from '../../../shared/record'
import { mergeNewest, type Conversation } from './conversation'

/** Stands for every conversation there was. */
const ALL = '*'

const listKey = (userKey: string) => `chat_conversations:${userKey}`
const removedKey = (userKey: string) => `chat_conversations_removed:${userKey}`
const OWNERLESS_KEY = 'chat_conversations'

/** What was kept in localStorage while the database could not be used. */
interface FallbackCopy {
  list: Conversation[]
  removed: string[]
  /** The entries' texts, to tell whether they changed meanwhile. */
  texts: (string | null)[]
}

/** Gives a user without conversations the list that a release without users left. */
export function adoptOwnerlessCopy(userKey: string): void {
  try {
    const ownerless = localStorage.getItem(OWNERLESS_KEY)
    if (ownerless === null || localStorage.getItem(listKey(userKey)) !== null) return
    localStorage.setItem(listKey(userKey), ownerless)
    localStorage.removeItem(OWNERLESS_KEY)
  } catch {
    // it stays for the next time
  }
}

export function readFallback(userKey: string): FallbackCopy | null {
  try {
    const texts = textsOf(userKey)
    if (texts.every((text) => text === null)) return null
    const [list, removed] = texts.map((text) => parseList(text))
    return { list: list as Conversation[], removed: removed as string[], texts }
  } catch {
    return null
  }
}

/** Answers whether there was room for it. */
export function writeFallback(userKey: string, list: Conversation[], removed: string[]): boolean {
  try {
    localStorage.setItem(listKey(userKey), JSON.stringify(list))
    if (removed.length > 0) localStorage.setItem(removedKey(userKey), JSON.stringify(removed))
    return true
  } catch {
    return false
  }
}

/** Once all of it is in the database. A copy that was written since then stays. */
export function dropFallback(userKey: string, copy: FallbackCopy | null): void {
  try {
    localStorage.removeItem(OWNERLESS_KEY)
    if (!copy || textsOf(userKey).some((text, index) => text !== copy.texts[index])) return
    localStorage.removeItem(listKey(userKey))
    localStorage.removeItem(removedKey(userKey))
  } catch {
    // without storage there is no copy
  }
}

export function removeFromFallback(userKey: string, id = ALL): void {
  const copy = readFallback(userKey)
  const list = id === ALL ? [] : (copy?.list ?? []).filter((conversation) => conversation.id !== id)
  writeFallback(userKey, list, [...(copy?.removed ?? []), id])
}

export function withFallback(stored: Conversation[], copy: FallbackCopy | null): Conversation[] {
  if (!copy) return stored
  const removed = new Set(copy.removed)
  const left = removed.has(ALL) ? [] : stored.filter((conversation) => !removed.has(conversation.id))
  return mergeNewest(copy.list, left)
}

const textsOf = (userKey: string) =>
  [listKey(userKey), removedKey(userKey)].map((key) => localStorage.getItem(key))
