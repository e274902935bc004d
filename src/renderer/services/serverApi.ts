import {
  getProtected,
  readProtectedStorage,
  removeProtected,
  setProtected,
} from '../storage/protectedStorage'
import { cloudPaths } from '../../shared/deployment'
import { sameOrigin } from '../../shared/addresses'
import { readReply, type CloudReply } from './cloudReply'

const DEVICE_ID = 'server_device_id'
const DEVICE_TOKEN = 'server_jwt_token'
const INVITE_CODE = 'server_invite_code'

const CHECK_LIMIT_MS = 3_000
const SIGN_IN_LIMIT_MS = 10_000

const settings = window.hostApi?.serverConfig ?? { SERVER_URL: '', EXTERNAL_API_KEY: '', IS_PRIVATE: false }

/** The URL of the cloud service, without a trailing slash. */
export const SERVER_URL = settings.SERVER_URL.replace(/\/+$/, '')
/**
 * Whether the cloud service runs inside the program. That
 * one has no text messages, WeChat, credits or invitations.
 */
export const isServicePrivate = settings.IS_PRIVATE === true

export const clientKeyHeader = { 'X-API-Key': settings.EXTERNAL_API_KEY }

const api = `${SERVER_URL}/api`

export const API_ENDPOINTS = {
  base: SERVER_URL,
  adminSettings: `${api}/admin/settings`,
  ws: `${SERVER_URL.replace(/^http/, 'ws')}/ws`,
  auth: { login: `${api}/auth/login`, register: `${api}/auth/register`, me: `${api}/auth/me` },
  payment: {
    creditsCreate: `${api}/payment/credits/create`,
    stream: (orderId: string) => `${api}/payment/orders/${pathId(orderId)}/stream`,
  },
  credits: {
    balance: `${api}/credits/balance`,
    transactions: `${api}/credits/transactions`,
    grants: `${api}/credits/grants`,
    invite: `${api}/credits/invite`,
    packs: `${api}/credits/packs`,
  },
  conversations: SERVER_URL + cloudPaths.conversations,
  notifications: `${api}/notifications`,
  errorReport: `${api}/error-log/report`,
}

/** Encodes an id as a path segment. Throws for an empty id, which would address the whole collection. */
export function pathId(id: string): string {
  if (!id.trim() || id === '.' || id === '..') throw new Error('缺少有效的编号')
  return encodeURIComponent(id)
}

/** Returns whether a URL belongs to the cloud service. */
export const isVendorEndpoint = (url: string) => sameOrigin(url, SERVER_URL)

let tokenInFlight: Promise<string> | null = null

/** Returns the token of the device account, which is created automatically. */
export function ensureServerToken(): Promise<string> {
  tokenInFlight ??= obtainToken().finally(() => (tokenInFlight = null))
  return tokenInFlight
}

export type PlainRequest = Omit<RequestInit, 'headers'> & { headers?: Record<string, string> }

export async function authorizedFetch(url: string, init: PlainRequest = {}): Promise<Response> {
  const token = await ensureServerToken()
  const headers = Object.entries(init.headers ?? {}).filter(([name]) => !/^authorization$/i.test(name))
  return fetch(url, {
    ...init,
    headers: { ...Object.fromEntries(headers), Authorization: `Bearer ${token}` },
  })
}

/** Deletes the device token in the main process. The device account remains. */
export function clearServerToken(): void {
  void sendTokenToMain(null)
}

async function obtainToken(): Promise<string> {
  await readProtectedStorage() // otherwise a new id could replace one that has not been read yet
  const token = (await confirmStoredToken()) ?? (await signDeviceIn())
  await sendTokenToMain(token)
  return token
}

async function confirmStoredToken(): Promise<string | null> {
  const token = getProtected(DEVICE_TOKEN)
  if (!token) return null
  const response = await fetch(API_ENDPOINTS.auth.me, {
    headers: { Authorization: `Bearer ${token}`, ...clientKeyHeader },
    signal: AbortSignal.timeout(CHECK_LIMIT_MS),
  }).catch(() => null)
  if (response?.ok) return token
  void removeProtected(DEVICE_TOKEN)
  return null
}

async function signDeviceIn(): Promise<string> {
  const knownId = getProtected(DEVICE_ID)
  const deviceId = knownId ?? newDeviceId()
  void setProtected(DEVICE_ID, deviceId)
  const account = { username: `local_${deviceId.slice(-8)}`, password: deviceId }
  try {
    // A new device has no account yet.
    const reply = knownId ? await post(API_ENDPOINTS.auth.login, account) : null
    const token = tokenOf(reply) ?? (await register(account))
    void setProtected(DEVICE_TOKEN, token)
    return token
  } catch (error) {
    throw new Error(signInFailure(error), { cause: error })
  }
}

async function register(account: { username: string; password: string }): Promise<string> {
  const inviteCode = localStorage.getItem(INVITE_CODE) || undefined
  const reply = await post(API_ENDPOINTS.auth.register, { ...account, inviteCode })
  const token = tokenOf(reply)
  if (token) return token
  throw new Error(reply ? reply.error || '无法注册本地账号' : '注册失败')
}

async function post(url: string, body: object): Promise<CloudReply | null> {
  const response = await fetch(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...clientKeyHeader },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(SIGN_IN_LIMIT_MS),
  })
  return readReply(response)
}

function tokenOf(reply: CloudReply | null): string | null {
  const token = reply?.success && (reply.data as { token?: unknown } | undefined)?.token
  return typeof token === 'string' && token ? token : null
}

function signInFailure(error: unknown): string {
  const { name, message } = error instanceof Error ? error : new Error(String(error))
  if (name === 'AbortError' || name === 'TimeoutError') return '连接超时，请确认服务端已启动且网络可达'
  if (/无法连接|Failed to fetch|NetworkError/.test(message)) return '无法连接到本地服务，请稍后重试'
  return message
}

async function sendTokenToMain(token: string | null): Promise<void> {
  await window.hostApi?.serverAuth.setToken(token).catch(() => {}) // the next request sends it again
}

function newDeviceId(): string {
  return `dev_${Date.now().toString(36)}${randomText(24)}_${randomText(6)}`
}

function randomText(length: number): string {
  let text = ''
  while (text.length < length) {
    const [byte = 0] = crypto.getRandomValues(new Uint8Array(1))
    // 252 is a multiple of 36, so all digits are equally likely.
    if (byte < 252) text += (byte % 36).toString(36)
  }
  return text
}
