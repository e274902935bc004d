import type { Conversation, ConversationPart } from '../../../shared/conversation'
import { isTextRecord, parseRecord } from '../../../shared/record'
import { isEditorWindow } from '../../editorWindow'
import { currentUserKey } from '../../services/session/currentUserKey'

const key = () => `quorvel_last_active_conv:${currentUserKey()}`
/** An editor window starts with its folder's conversation, and returns to its own one after a reload. */
const storage = () => (isEditorWindow() ? sessionStorage : localStorage)

export const getLastActiveConversationId = () => storage().getItem(key())
export const getMainWindowConversationId = () => localStorage.getItem(key())
export const setLastActiveConversationId = (id: string) => storage().setItem(key(), id)
export const clearLastActiveConversationId = () => storage().removeItem(key())

const newKey = () => `quorvel_new_conversation:${currentUserKey()}`

/** Remembers what was chosen for a new conversation, because that is stored only with its first message. */
export const rememberChoices = ({ id, mode, workspacePath, workspaceName, agentId }: ConversationPart) =>
  storage().setItem(newKey(), JSON.stringify({ id, mode, workspacePath, workspaceName, agentId }))

/** Returns what was chosen for a new conversation before the page was reloaded. */
export function rememberedChoices(conversationId: string | null): Partial<Conversation> {
  const known = parseRecord(storage().getItem(newKey())) ?? {}
  if (!isTextRecord(known) || known.id !== conversationId) return {}
  const { id: _, ...choices } = known
  return choices
}
