import { fetchRecords } from './fetchRecords'
import { API_ENDPOINTS } from './serverApi'
import { getCurrentUser } from './session/authSession'

/** What the cloud service has set for its administrators, by name; nothing for anybody else. */
export async function fetchAdministratorSettings(): Promise<Record<string, unknown>> {
  if (!getCurrentUser()?.isAdmin) return {}
  const settings = (await fetchRecords(API_ENDPOINTS.adminSettings)) ?? []
  return Object.fromEntries(settings.map(({ key, value }) => [String(key), value]))
}
