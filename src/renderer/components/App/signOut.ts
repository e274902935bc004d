import { logout } from '../../services/session/authSession'
import { clearCachedBalance } from '../../services/creditsClient'
import { clearServerToken } from '../../services/serverApi'
import { pendingConversationsSave } from '../../stores/conversations/conversationStore'

/** Ends the session in all windows, once the last words are saved. */
export async function signOut(): Promise<void> {
  await pendingConversationsSave.write()
  logout()
  clearCachedBalance()
  clearServerToken()
}
