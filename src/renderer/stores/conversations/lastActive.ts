import { isEditorWindow } from '../../editorWindow'
import { currentUserKey } from '../../services/session/currentUserKey'

const key = () => `quorvel_last_active_conv:${currentUserKey()}`
/** An editor window starts with its folder's conversation, and returns to its own one after a reload. */
const storage = () => (isEditorWindow() ? sessionStorage : localStorage)

export const getLastActiveConversationId = () => storage().getItem(key())
export const getMainWindowConversationId = () => localStorage.getItem(key())
export const setLastActiveConversationId = (id: string) => storage().setItem(key(), id)
export const clearLastActiveConversationId = () => storage().removeItem(key())
