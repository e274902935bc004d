import { isRecord, parseRecord } from '../../../shared/record'
import type { SecretStore } from './secretStore'

/** Returns the id of the user who is signed in, as the page uses it to separate the data of users. */
export async function signedInUser(secrets: Pick<SecretStore, 'get'>): Promise<string> {
  const { id } = await userInSession(secrets)
  return id ? String(id) : 'anonymous'
}

/** Returns the name of the user who is signed in. */
export async function signedInName(secrets: Pick<SecretStore, 'get'>): Promise<string | undefined> {
  const { nickname, username } = await userInSession(secrets)
  const name = nickname || username
  return typeof name === 'string' ? name : undefined
}

async function userInSession(secrets: Pick<SecretStore, 'get'>): Promise<Record<string, unknown>> {
  const session = await secrets.get('auth_session').catch(() => undefined) // the credential store may be locked
  const { user } = parseRecord(session) ?? {}
  return isRecord(user) ? user : {}
}
