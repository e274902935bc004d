import { isRecord, parseRecord } from '../../../shared/record'
import { TIMED_OUT, withTimeout } from '../../base/processes/withTimeout'
import type { SecretStore } from './secretStore'

/** The page waits as long for the session before it shows the login page. */
const longestWaitMs = 3000

/** Returns the id of the user who is signed in, as the page uses it to separate the data of users. */
export async function signedInUser(secrets: Pick<SecretStore, 'get'>): Promise<string> {
  // The system's credential store may be locked until the user enters a password.
  const reading = secrets.get('auth_session').catch(() => undefined)
  const session = await withTimeout(reading, longestWaitMs)
  const { user } = session === TIMED_OUT ? {} : (parseRecord(session) ?? {})
  return isRecord(user) && user.id ? String(user.id) : 'anonymous'
}
