import { isRecord } from '../../shared/record'
import { readReply } from './cloudReply'
import { API_ENDPOINTS, authorizedFetch } from './serverApi'
import { getCurrentUser } from './session/authSession'

/** What the cloud service has set for its administrators, by name; nothing for anybody else. */
export async function fetchAdministratorSettings(): Promise<Record<string, unknown>> {
  if (!getCurrentUser()?.isAdmin) return {}
  const reply = await authorizedFetch(API_ENDPOINTS.adminSettings)
    .then(readReply)
    .catch(() => null)
  const settings = reply?.success && Array.isArray(reply.data) ? reply.data.filter(isRecord) : []
  return Object.fromEntries(settings.map(({ key, value }) => [String(key), value]))
}
