import { fetchRecords } from './fetchRecords'
import { API_ENDPOINTS } from './serverApi'
import { getCurrentUser } from './session/authSession'

/** Returns the cloud service's administrator settings by name; empty if the user isn't an administrator. */
export async function fetchAdministratorSettings(): Promise<Record<string, unknown>> {
  if (!getCurrentUser()?.isAdmin) return {}
  const settings = (await fetchRecords(API_ENDPOINTS.adminSettings)) ?? []
  return Object.fromEntries(settings.map(({ key, value }) => [String(key), value]))
}
