import { parseRecord } from '../../../shared/record'
import {
  getProtected,
  isProtectedStorageRead,
  removeProtected,
  replaceProtected,
  setProtected,
} from '../../storage/protectedStorage'

const SESSION = 'auth_session'
const OLD_TOKEN_KEY = 'auth_token'
const OLD_USER_KEY = 'auth_user'
const DAY_MS = 24 * 60 * 60 * 1000
const WEEK_MS = 7 * DAY_MS

export interface UserProfile {
  id: string
  nickname: string
  /** The URL of the picture; "" if there is none. */
  avatar: string
  loginMethod: 'password' | 'wechat'
  username: string
  phone?: string
  createdAt?: unknown
  /** Undefined until the profile has been loaded. */
  isAdmin?: boolean
}

/** A user in responses of the cloud service. */
export interface ServiceUser extends Partial<Omit<UserProfile, 'loginMethod'>> {
  loginMethod?: string
  is_admin?: boolean
  token?: string
}

interface AuthSession {
  token: string
  user: UserProfile
  createdAt: number
  expiresAt: number
}

/** The id of the user who is working in this page. Their session doesn't expire until the page is closed. */
let activeUserId: string | undefined

/** Returns the signed-in user. All windows share the session, so signing out in one ends it in all. */
export function getCurrentUser(): UserProfile | null {
  const session = readSession()
  if (!session) return null
  if (!isLive(session)) {
    clearSession()
    return null
  }
  activeUserId = session.user.id
  return session.user
}

/** Stores a new session, which lasts as long as its token. */
export function storeSession(token: string, user: UserProfile): void {
  const now = Date.now()
  saveSession({ token, user, createdAt: now, expiresAt: now + lifetimeOf(token, now) })
}

export function clearSession(): void {
  void removeProtected(SESSION)
  removeOldEntries()
}

/**
 * Updates the profile in the session, if that still has the
 * token of the request. Another user may have signed in since.
 */
export async function mergeProfile(token: string, given: ServiceUser): Promise<UserProfile | null> {
  const stored = getProtected(SESSION)
  const session = readSession()
  if (!stored || session?.token !== token) return null
  const user = { ...session.user, ...normalizeProfile(given, session.user) }
  const renewed = renewedBy(given, session)
  await replaceProtected(SESSION, stored, JSON.stringify({ ...session, ...renewed, user }))
  return readSession()?.token === (renewed?.token ?? token) ? user : null
}

/**
 * Returns the new token that a service may send with the profile. It is used at most once a day, because
 * other windows still use the old one.
 */
function renewedBy({ token }: ServiceUser, session: AuthSession): Partial<AuthSession> | undefined {
  const now = Date.now()
  if (!token || now - session.createdAt < DAY_MS) return undefined
  return { token, createdAt: now, expiresAt: now + lifetimeOf(token, now) }
}

function normalizeProfile(given: ServiceUser, stored: UserProfile): UserProfile {
  const username = given.username || stored.username || ''
  return {
    username,
    id: given.id ? String(given.id) : stored.id,
    nickname: given.nickname || stored.nickname || username || '用户',
    avatar: given.avatar || stored.avatar || '',
    loginMethod: given.loginMethod === 'wechat' ? 'wechat' : 'password',
    phone: given.phone || undefined,
    createdAt: given.createdAt ?? stored.createdAt,
    isAdmin: given.isAdmin ?? given.is_admin ?? stored.isAdmin ?? false,
  }
}

let parsed: { text: string; session: AuthSession | null } | null = null

function readSession(): AuthSession | null {
  const text = getProtected(SESSION)
  if (text === null) return migrateOldSession()
  if (parsed?.text !== text) parsed = { text, session: parseSession(text) }
  return parsed.session
}

function parseSession(text: string): AuthSession | null {
  const session = parseRecord(text) as AuthSession | undefined
  return session?.token && session.user ? session : null
}

/** Moves the session of earlier versions, which stored the token and the user separately in plain storage. */
function migrateOldSession(): AuthSession | null {
  if (!isProtectedStorageRead()) return null
  const token = localStorage.getItem(OLD_TOKEN_KEY)
  const user = localStorage.getItem(OLD_USER_KEY)
  if (!token || !user) return null
  const now = Date.now()
  const session = parseSession(`{"token":${JSON.stringify(token)},"user":${user}}`)
  if (session) saveSession({ ...session, createdAt: now, expiresAt: now + WEEK_MS })
  return session && readSession()
}

function saveSession(session: AuthSession): void {
  void setProtected(SESSION, JSON.stringify(session))
  removeOldEntries()
}

function removeOldEntries(): void {
  localStorage.removeItem(OLD_TOKEN_KEY)
  localStorage.removeItem(OLD_USER_KEY)
}

const isLive = ({ expiresAt, user }: AuthSession) => Date.now() < expiresAt || user.id === activeUserId

function liveSession(): AuthSession | null {
  const session = readSession()
  return session && isLive(session) ? session : null
}

/** Returns the token for requests on behalf of the signed-in user. */
export const sessionToken = () => liveSession()?.token ?? null

/** Like `getCurrentUser`, but doesn't delete an expired session, so it can be called during rendering. */
export const peekCurrentUser = () => liveSession()?.user ?? null

/** Returns how long a token is valid: until its expiry time, or a week if it has none. */
function lifetimeOf(token: string, now: number): number {
  try {
    const claims = (token.split('.')[1] ?? '').replace(/-/g, '+').replace(/_/g, '/')
    const { exp } = JSON.parse(atob(claims)) as { exp?: unknown }
    return typeof exp === 'number' && exp * 1000 > now ? exp * 1000 - now : WEEK_MS
  } catch {
    return WEEK_MS
  }
}
