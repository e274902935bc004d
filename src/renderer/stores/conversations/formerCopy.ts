import type { Conversation } from '../../../shared/conversation'
import { parseList } from '../../../shared/record'

/** What earlier releases kept in localStorage while the browser's database could not be used. */
export interface FormerCopy {
  list: Conversation[]
  /** Ids, or "*" for all there were. */
  removed: string[]
  /** From a release that knew no users: for whoever has no conversations yet. */
  isOwnerless: boolean
}

const OWNERLESS_KEY = 'chat_conversations'
const keysOf = (userKey: string) =>
  [`${OWNERLESS_KEY}:${userKey}`, `${OWNERLESS_KEY}_removed:${userKey}`] as const

export function readFormerCopy(userKey: string): FormerCopy | null {
  try {
    const [own, removed] = keysOf(userKey).map((key) => localStorage.getItem(key))
    const list = own ?? localStorage.getItem(OWNERLESS_KEY)
    if (list === null && removed === null) return null
    return {
      list: parseList(list) as Conversation[],
      removed: parseList(removed) as string[],
      isOwnerless: own === null && removed === null,
    }
  } catch {
    return null // without storage there is no copy
  }
}

/** Once all of it is in the database. */
export function dropFormerCopy(userKey: string): void {
  for (const key of [...keysOf(userKey), OWNERLESS_KEY]) localStorage.removeItem(key)
}
