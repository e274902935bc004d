import { API_ENDPOINTS, clientKeyHeader } from '../serverApi'
import { clearSession, getCurrentUser, mergeProfile, sessionToken, storeSession } from './userSession'
import type { ServiceUser, UserProfile } from './userSession'
import { httpFailure, readData, readReply } from '../cloudReply'
import { stopWechatLogin } from './wechatLogin'

export { getCurrentUser, type UserProfile } from './userSession'
export { cancelWechatLogin, startWechatLogin } from './wechatLogin'

/** A time limit for requests, in case the service doesn't respond. */
const ANSWER_LIMIT_MS = 15_000

/** An error response of the cloud service, with its data. */
export class SessionRequestError extends Error {
  constructor(
    message: string,
    readonly data?: unknown,
  ) {
    super(message)
  }

  /** Seconds until the service accepts the request again. */
  get retryAfterSec(): number | undefined {
    return numberIn(this.data, 'retryAfterSec')
  }
}

export function loginWithPassword(name: string, password: string): Promise<UserProfile> {
  return signIn(API_ENDPOINTS.auth.login, name, password)
}

export async function registerWithPassword(name: string, password: string): Promise<UserProfile> {
  if ([...name.trim()].length < 2) throw new Error('用户名至少需要 2 个字符')
  return signIn(API_ENDPOINTS.auth.register, name, password)
}

/**
 * Sets a new password without the old one. Only the cloud service inside the program allows that, for anyone
 * who uses this computer.
 */
export const setNewPassword = (name: string, password: string): Promise<UserProfile> =>
  signIn(`${API_ENDPOINTS.base}/api/auth/password`, name, password, 'PUT')

/** Returns the names of all accounts of the cloud service inside the program. */
export async function listUsernames(): Promise<string[]> {
  const response = await fetch(`${API_ENDPOINTS.base}/api/auth/accounts`, { headers: clientKeyHeader })
  const { usernames } = await readData<{ usernames: string[] }>(response)
  return usernames
}

/** Deletes the signed-in user's account. */
export const deleteAccount = (): Promise<void> => sessionRequest('/api/auth/me', 'DELETE')

export function logout(): void {
  clearSession()
  stopWechatLogin()
}

export async function refreshCurrentUser(): Promise<UserProfile | null> {
  const token = sessionToken()
  if (!token) return null
  const profile = await sessionRequest<ServiceUser>('/api/auth/me').catch(() => null)
  return (profile && (await mergeProfile(token, profile))) ?? getCurrentUser()
}

export async function sendPhoneCode(phone: string): Promise<{ retryAfterSec?: number; devCode?: string }> {
  const data = await sessionRequest('/api/auth/phone/send-code', 'POST', { phone })
  const devCode = (data as { devCode?: unknown } | undefined)?.devCode
  return { retryAfterSec: numberIn(data, 'retryAfterSec'), devCode: devCode ? String(devCode) : undefined }
}

export const bindPhone = (phone: string, code: string) =>
  changeProfile('/api/auth/phone/bind', 'POST', { phone, code })

export const updateNickname = (nickname: string) => changeProfile('/api/auth/profile', 'PUT', { nickname })

export const syncWechatProfile = () => changeProfile('/api/auth/profile/sync-wechat', 'POST')

export function maskPhone(phone: string | undefined): string {
  if (!phone) return ''
  return phone.length === 11 ? `${phone.slice(0, 3)}****${phone.slice(-4)}` : phone
}

async function signIn(url: string, name: string, password: string, method = 'POST'): Promise<UserProfile> {
  const username = name.trim()
  if (!username) throw new Error('请输入用户名')
  if (password.length < 6) throw new Error('密码至少需要 6 个字符')
  const response = await fetch(url, {
    method,
    headers: { 'Content-Type': 'application/json', ...clientKeyHeader },
    body: JSON.stringify({ username, password }),
    signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
  }).catch((error: unknown) => {
    const isLate = error instanceof Error && error.name === 'TimeoutError'
    throw new Error(isLate ? '登录服务没有响应，请稍后重试' : '无法连接登录服务，请检查网络后重试')
  })
  const reply = await readReply(response)
  if (!reply?.success) throw new Error(reply?.error || httpFailure(response))
  const { token, user } = (reply.data ?? {}) as { token?: unknown; user?: ServiceUser }
  if (typeof token !== 'string' || !token || !user?.id) throw new Error('登录服务返回数据异常，请联系管理员')
  const profile: UserProfile = {
    id: String(user.id),
    nickname: user.nickname || (user.username ?? username),
    avatar: '',
    loginMethod: 'password',
    username: user.username ?? username,
  }
  storeSession(token, profile)
  refreshCurrentUser().catch(() => {}) // the sign-in response has no nickname, so load the profile
  return profile
}

async function changeProfile(path: string, method: string, body?: object): Promise<UserProfile> {
  const token = sessionToken()
  const data = await sessionRequest<{ user?: ServiceUser } | undefined>(path, method, body)
  const user = (token && data?.user && (await mergeProfile(token, data.user))) || getCurrentUser()
  if (!user) throw new Error('操作成功但读取资料失败，请重新登录')
  return user
}

/** Sends a request on behalf of the signed-in user, and returns the response's data. */
export async function sessionRequest<Data = unknown>(
  path: string,
  method = 'GET',
  body?: object,
): Promise<Data> {
  const token = sessionToken()
  if (!token) throw new Error('登录状态已失效，请重新登录')
  const response = await fetch(API_ENDPOINTS.base + path, {
    method,
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}`, ...clientKeyHeader },
    body: body && JSON.stringify(body),
    signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
  }).catch(() => {
    throw new Error('无法连接服务器，请检查网络后重试')
  })
  const reply = await readReply(response)
  if (!reply?.success) throw new SessionRequestError(reply?.error || httpFailure(response), reply?.data)
  return reply.data as Data
}

function numberIn(record: unknown, field: string): number | undefined {
  const value = (record as Record<string, unknown> | null | undefined)?.[field]
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}
