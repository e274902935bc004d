import type { Conversation, ConversationPart } from '../../../shared/conversation'
import { isTextRecord, parseRecord } from '../../../shared/record'
import { isEditorWindow } from '../../editorWindow'
import { getSetting, removeSetting, setSetting } from '../../storage/settingsDb'
import { currentUserKey } from '../../services/session/currentUserKey'

const key = () => `quorvel_last_active_conv:${currentUserKey()}`
/** An editor window starts with its folder's conversation, and returns to its own one after a reload. */
const storage = () => (isEditorWindow() ? sessionStorage : localStorage)

/** The setting is stored at once, while the browser writes its storage seconds later, which a kill could prevent. */
const setting = () => `last_conversation:${currentUserKey()}`

export const getMainWindowConversationId = () => getSetting(setting()) ?? localStorage.getItem(key())

export const getLastActiveConversationId = () =>
  isEditorWindow() ? sessionStorage.getItem(key()) : getMainWindowConversationId()

export function setLastActiveConversationId(id: string): void {
  storage().setItem(key(), id)
  if (!isEditorWindow() && getSetting(setting()) !== id) setSetting(setting(), id)
}

export function clearLastActiveConversationId(): void {
  storage().removeItem(key())
  if (!isEditorWindow()) removeSetting(setting())
}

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
