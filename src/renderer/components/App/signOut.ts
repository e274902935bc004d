import { logout } from '../../services/session/authSession'
import { clearCachedBalance } from '../../services/creditsClient'
import { clearServerToken } from '../../services/serverApi'
import { automationScheduler } from '../../stores/automations/automationScheduler'

/**
 * Ends the session in all windows. Running tasks are stopped, because nobody could answer their questions.
 */
export async function signOut(): Promise<void> {
  // Must come first, so that stopped runs don't count as failures of their schedules.
  automationScheduler.signOut()
  const { taskIds } = await hostApi.agent.listRunning().catch(() => ({ taskIds: [] }))
  await Promise.allSettled(taskIds.map((id) => hostApi.agent.cancel(id)))
  logout()
  clearCachedBalance()
  clearServerToken()
}
