import { logout } from '../../services/session/authSession'
import { clearCachedBalance } from '../../services/creditsClient'
import { clearServerToken } from '../../services/serverApi'

/** Ends the session in all windows. */
export function signOut(): void {
  logout()
  clearCachedBalance()
  clearServerToken()
}
