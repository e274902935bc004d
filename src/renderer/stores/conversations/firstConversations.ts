import type { ConversationPart } from '../../../shared/conversation'
import type { ConversationsApi } from '../../../shared/hostApi/conversations'
import { isEditorWindow } from '../../editorWindow'
import { getCurrentUser } from '../../services/session/authSession'
import { currentUserKey } from '../../services/session/currentUserKey'
import { getLastActiveConversationId } from './lastActive'

/** More than is seen at first, and than a new task is told of. */
export const MESSAGES_AT_ONCE = 100

interface FirstRequests {
  userKey: string
  list?: ReturnType<ConversationsApi['list']>
  last?: { id: string; part: Promise<ConversationPart | null> }
}

/** Only the first to ask gets these answers, because they may soon be outdated. */
let requests: FirstRequests | undefined

/** Requests what the chat shows first, while the interface's code still loads. */
export function requestFirstConversations(): void {
  if (!window.hostApi || !getCurrentUser() || isEditorWindow()) return
  const userKey = currentUserKey()
  const list = hostApi.conversations.list(userKey)
  list.catch(() => {}) // whoever takes it is told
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

/** The end of the conversation, if it is the one that was open last and the first that is read. */
export function takeLastConversation(
  userKey: string,
  id: string,
): Promise<ConversationPart | null> | undefined {
  const last = requests?.userKey === userKey ? requests.last : undefined
  requests = undefined
  return last?.id === id ? last.part : undefined
}
