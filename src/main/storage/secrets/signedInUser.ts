import { isRecord, parseRecord } from '../../../shared/record'
import type { SecretStore } from './secretStore'

/** Returns the id of the user who is signed in, as the page uses it to separate the data of users. */
export async function signedInUser(secrets: Pick<SecretStore, 'get'>): Promise<string> {
  const session = await secrets.get('auth_session').catch(() => undefined) // the credential store may be locked
  const { user } = parseRecord(session) ?? {}
  return isRecord(user) && user.id ? String(user.id) : 'anonymous'
}
