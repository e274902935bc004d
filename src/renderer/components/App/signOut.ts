import { logout } from '../../services/session/authSession'
import { clearCachedBalance } from '../../services/creditsClient'
import { clearServerToken } from '../../services/serverApi'
import { automationScheduler } from '../../stores/automations/automationScheduler'

/** Ends the session in all windows, and the tasks: nobody could answer their questions any more. */
export async function signOut(): Promise<void> {
  automationScheduler.stop() // first: no schedule is to blame for what ends now
  const { taskIds } = await hostApi.agent.listRunning().catch(() => ({ taskIds: [] }))
  await Promise.allSettled(taskIds.map((id) => hostApi.agent.cancel(id)))
  logout()
  clearCachedBalance()
  clearServerToken()
}
