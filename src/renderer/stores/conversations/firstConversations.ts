import type { ConversationPart } from '../../../shared/conversation'
import type { ConversationsApi } from '../../../shared/hostApi/conversations'
import { isEditorWindow } from '../../editorWindow'
import { getCurrentUser } from '../../services/session/authSession'
import { currentUserKey } from '../../services/session/currentUserKey'
import { getLastActiveConversationId } from './lastActive'

/**
 * The number of messages to read at once: more than the page shows at first, and more than a new task needs.
 */
export const MESSAGES_AT_ONCE = 100

interface FirstRequests {
  userKey: string
  list?: ReturnType<ConversationsApi['list']>
  last?: { id: string; part: Promise<ConversationPart | null> }
}

/** Requests that were sent early. Each result is used only once, because it may soon be outdated. */
let requests: FirstRequests | undefined

/** Requests the conversations that the chat shows first, while the page's code is still loading. */
export function requestFirstConversations(): void {
  if (!window.hostApi || !getCurrentUser() || isEditorWindow()) return
  const userKey = currentUserKey()
  const list = hostApi.conversations.list(userKey)
  list.catch(() => {}) // the caller of `takeFirstList` handles the error
  requests = { userKey, list }
  const id = getLastActiveConversationId()
  if (!id) return
  const part = hostApi.conversations.readPart(userKey, id, -MESSAGES_AT_ONCE)
  part.catch(() => {})
  requests.last = { id, part }
}

export function takeFirstList(userKey: string): FirstRequests['list'] {
  if (requests?.userKey !== userKey) return undefined
  const { list } = requests
  requests.list = undefined
  return list
}

/** Returns the early request for the last open conversation, if that is the first one to be read. */
export function takeLastConversation(
  userKey: string,
  id: string,
): Promise<ConversationPart | null> | undefined {
  const last = requests?.userKey === userKey ? requests.last : undefined
  requests = undefined
  return last?.id === id ? last.part : undefined
}
