import type { Conversation } from '../../../shared/conversation'
import { parseList } from '../../../shared/record'

/** Conversations that earlier versions stored in localStorage when IndexedDB wasn't available. */
export interface OldCopy {
  list: Conversation[]
  /** The ids of deleted conversations, or "*" for all. */
  removed: string[]
  /**
   * Whether the list is from a version without user accounts.
   * It is only used for a user without conversations.
   */
  isOwnerless: boolean
}

const OWNERLESS_KEY = 'chat_conversations'
const keysOf = (userKey: string) =>
  [`${OWNERLESS_KEY}:${userKey}`, `${OWNERLESS_KEY}_removed:${userKey}`] as const

export function readOldCopy(userKey: string): OldCopy | null {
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
    return null // localStorage isn't available
  }
}

/** Deletes the copy after it has been moved to the database. */
export function deleteOldCopy(userKey: string): void {
  for (const key of [...keysOf(userKey), OWNERLESS_KEY]) localStorage.removeItem(key)
}
