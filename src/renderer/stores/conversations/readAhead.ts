import type { ConversationPart } from '../../../shared/conversation'
import type { ConversationsApi } from '../../../shared/hostApi/conversations'
import { isEditorWindow } from '../../editorWindow'
import { getCurrentUser } from '../../services/session/authSession'
import { currentUserKey } from '../../services/session/currentUserKey'

/** More than is seen at first, and than a new task is told of. */
export const MESSAGES_AT_ONCE = 100

interface Ahead {
  userKey: string
  list?: ReturnType<ConversationsApi['list']>
  lastId: string | null
  last: Promise<ConversationPart | null>
}

let ahead: Ahead | undefined

const lastActiveKey = () => `quorvel_last_active_conv:${currentUserKey()}`

/** Asks for what the first picture shows while the interface's code still loads. */
export function readConversationsAhead(): void {
  if (!window.hostApi || !getCurrentUser() || isEditorWindow()) return
  const userKey = currentUserKey()
  const lastId = localStorage.getItem(lastActiveKey())
  const list = hostApi.conversations.list(userKey)
  const last = lastId
    ? hostApi.conversations.readPart(userKey, lastId, -MESSAGES_AT_ONCE)
    : Promise.resolve(null)
  for (const asked of [list, last]) asked.catch(() => {}) // told to whoever takes it
  ahead = { userKey, list, lastId, last }
}

export function listAhead(userKey: string): Ahead['list'] | undefined {
  const list = ahead?.userKey === userKey ? ahead.list : undefined
  if (ahead) ahead.list = undefined // later ones may have changed
  return list
}

export function conversationAhead(userKey: string, id: string): Ahead['last'] | undefined {
  const last = ahead?.userKey === userKey && ahead.lastId === id ? ahead.last : undefined
  ahead = undefined
  return last
}
