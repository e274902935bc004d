/*
 * Signs users in to accounts on this machine or in the cloud service, and keeps the result as one
 * session in the secret store. Each successful sign-in or registration ends in the same function,
 * which stores the session and replaces an earlier one. Reading the session checks its age and
 * removes it once it has expired, so signing out and expiring leave the same state.
 */
import type { Credentials, UserSession } from '../../../shared/hostApi/account'
import { parseRecord } from '../../../shared/record'
import { failure, type Failure, type OperationResult } from '../../../shared/result'
import type { Bridge } from '../../bridge/bridge'
import { askCloud } from '../client/cloudClient'
import type { SecretStore } from '../../storage/secrets/secretStore'
import type { LocalAccounts } from './localAccounts'

const secretName = 'account_session'
/**
 * Seven days, counted from the sign-in. Reading a session doesn't extend it.
 */
const lifetimeMs = 7 * 24 * 60 * 60_000

/**
 * Registers the handlers of `account.*`, which sign in to a local or cloud account. The session is kept over
 * restarts.
 */
export function registerAccountOperations(
  bridge: Bridge,
  { accounts, secrets }: { accounts: LocalAccounts; secrets: SecretStore },
): void {
  const startSession = async (
    user: { id: string; username: string },
    type: UserSession['type'],
  ): Promise<OperationResult<UserSession>> => {
    const createdAt = Date.now()
    // Picks out the two fields on purpose: a local account also holds its password hash, which
    // must not get into the session.
    const { id: userId, username } = user
    const session: UserSession = { userId, username, type, createdAt, expiresAt: createdAt + lifetimeMs }
    await secrets.set(secretName, JSON.stringify(session))
    return { success: true, data: session }
  }

  const current = async (): Promise<UserSession | null> => {
    const session = parseRecord(await secrets.get(secretName)) as UserSession | undefined
    // A session that expires at exactly this moment already counts as expired.
    if (session && session.expiresAt > Date.now()) return session
    await secrets.remove(secretName)
    return null
  }

  bridge.handle('account', {
    loginLocal: async ({ username, password }) => {
      const account = await accounts.signIn(username.trim(), password)
      // An unknown name and a wrong password get the same message, as signIn returns undefined for
      // both.
      return account ? startSession(account, 'local') : failure('用户名或密码错误')
    },
    registerLocal: async ({ username, password }) => {
      const refusal = validateCredentials({ username, password })
      if (refusal) return refusal
      const account = await accounts.register(username.trim(), password)
      return account ? startSession(account, 'local') : failure('用户名已存在')
    },
    loginSaaS: async (credentials) => {
      const user = await signInToCloud(credentials)
      // Only a failure has an error field; a user from the cloud has just an id and a name.
      return 'error' in user ? user : startSession(user, 'saas')
    },
    logout: async () => {
      await secrets.remove(secretName)
      return { success: true }
    },
    session: async () => {
      const session = await current()
      return { success: true, data: session, isLoggedIn: session !== null }
    },
  })
}

/** Validates the credentials of a new account. Returns undefined if they are valid. */
export function validateCredentials({ username, password }: Credentials): Failure | undefined {
  const name = username.trim()
  // Spreading counts whole characters, while length counts UTF-16 units. A single emoji has length
  // 2 but counts as one character here, so it is refused as too short.
  if ([...name].length < 2) return failure('用户名至少需要 2 个字符')
  if (name.length > 64) return failure('用户名最多 64 个字符')
  // The password is measured and stored untrimmed, so spaces in it count, unlike those around the
  // name.
  return password.length < 6 ? failure('密码至少需要 6 个字符') : undefined
}

async function signInToCloud(credentials: Credentials): Promise<{ id: string; username: string } | Failure> {
  const reply = await askCloud('/api/auth/login', { method: 'POST', body: credentials, as: 'program' })
  if (reply.kind === 'unreachable') return failure('无法连接登录服务，请检查网络后重试')
  if (reply.kind === 'refused') return failure(reply.error ?? `请求失败（HTTP ${reply.status}）`)
  const user = (reply.data as { user?: { id?: unknown; username?: unknown } } | null)?.user
  if (!user?.id) return failure('登录服务返回数据异常，请联系管理员')
  // The id may arrive as a number, so 42 becomes "42". If the reply has no name, the one entered
  // is used.
  return { id: String(user.id), username: String(user.username ?? credentials.username) }
}
