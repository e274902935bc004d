import type { Unsubscribe } from '../../shared/result'

/** Credentials that earlier versions kept in localStorage. */
const MIGRATED_KEYS = ['server_device_id', 'server_jwt_token', 'auth_session']

/** The localStorage key for the host of the cloud service that issued the stored tokens. */
const SERVICE_HOST = 'quorvel_service_host'

type Listener = (key: string, text: string | null) => void

const entries = new Map<string, string>()
const listeners = new Set<Listener>()
/**
 * Keys that have changed since the page was opened. Their values in a later read of all entries are outdated.
 */
const changed = new Set<string>()
/** The running writes by key, with the value that another window has stored meanwhile. */
const writes = new Map<string, { count: number; overruledBy?: { text: string | null } }>()

let reading: Promise<void> | null = null
let isRead = false
/** Whether the system's credential store was locked when the entries were read. */
let isLocked = false
const lockListeners = new Set<() => void>()
let isSubscribed = false
let markRead = () => {}
/** Resolves once all entries have been read. */
export const protectedStorageRead = new Promise<void>((resolve) => (markRead = resolve))

/**
 * Loads the entries before the page is rendered, so that they can be read synchronously. Continues without
 * them after the time limit.
 */
export async function loadProtectedStorage(limitMs = 3000): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const limit = new Promise<void>((resolve) => (timer = setTimeout(resolve, limitMs)))
  await Promise.race([readProtectedStorage().catch(() => {}), limit])
  clearTimeout(timer)
}

/** Reads all entries. Rejects if that fails; the next call tries again. */
export function readProtectedStorage(): Promise<void> {
  reading ??= readAll().catch((error: unknown) => {
    reading = null
    throw error
  })
  return reading
}

/** Returns whether the entries have been read. Until then, a missing entry may exist. */
export const isProtectedStorageRead = () => isRead

export const getProtected = (key: string): string | null => entries.get(key) ?? null

/** Changes an entry in this page at once. Returns whether it has also been stored. */
export const setProtected = async (key: string, text: string) => (await write(key, text)).stored

export const removeProtected = async (key: string) => (await write(key, null)).stored

/**
 * Replaces an entry only if it is `expected`. If another
 * window changes or removes it meanwhile, that change is kept.
 */
export async function replaceProtected(key: string, expected: string, text: string): Promise<void> {
  if (getProtected(key) !== expected || text === expected) return
  const { overruledBy } = await write(key, text)
  if (overruledBy) await write(key, overruledBy.text)
}

/** Returns whether stored entries can't be read, because the system's credential store is locked or missing. */
export const isProtectedStorageLocked = () => isLocked

/** Calls the listener when the entries become readable or unreadable. */
export function onProtectedStorageLock(listener: () => void): Unsubscribe {
  lockListeners.add(listener)
  return () => void lockListeners.delete(listener)
}

/** Calls the listener when an entry changes, in this window or another. */
export function onProtectedChange(listener: Listener): Unsubscribe {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

async function readAll(): Promise<void> {
  const storage = window.hostApi?.protectedStorage
  if (!storage) throw new Error('无法读取本机保存的登录凭据')
  if (!isSubscribed) {
    storage.onChanged(({ key, text }) => applyOtherWindowsChange(key, text))
    storage.onReadable(() => void readProtectedStorage().catch(() => {}))
  }
  isSubscribed = true
  const { entries: stored, isComplete } = await storage.getAll()
  if (isLocked !== !isComplete) {
    isLocked = !isComplete
    for (const listener of lockListeners) listener()
  }
  for (const [key, text] of Object.entries(stored)) {
    if (!changed.has(key)) put(key, text)
  }
  if (isLocked) throw new Error('系统的密码保管处没有解锁，暂时读不到登录信息和密钥')
  isRead = true
  markRead()
  for (const key of MIGRATED_KEYS) void moveFromPlainStorage(key)
  dropTokensOfOtherService()
}

/**
 * Removes the tokens if another cloud service is used now. Otherwise, the page would look signed in while
 * every request fails.
 */
function dropTokensOfOtherService(): void {
  const address = window.hostApi?.serverConfig.SERVER_URL
  if (!address) return
  const { hostname } = new URL(address) // the port of the service inside the program may change
  const former = localStorage.getItem(SERVICE_HOST)
  localStorage.setItem(SERVICE_HOST, hostname)
  if (former === null || former === hostname) return
  for (const key of ['auth_session', 'server_jwt_token']) void removeProtected(key)
}

async function moveFromPlainStorage(key: string): Promise<void> {
  const text = localStorage.getItem(key)
  if (text === null) return
  if (entries.has(key) || (await setProtected(key, text))) localStorage.removeItem(key)
}

function applyOtherWindowsChange(key: string, text: string | null): void {
  changed.add(key)
  const pending = writes.get(key)
  if (pending) pending.overruledBy = { text }
  else put(key, text)
}

async function write(key: string, text: string | null) {
  changed.add(key)
  put(key, text)
  const pending = writes.get(key) ?? { count: 0 }
  writes.set(key, pending)
  pending.count += 1
  let stored = true
  try {
    const storage = window.hostApi?.protectedStorage
    if (!storage) throw new Error('no bridge')
    await (text === null ? storage.remove(key) : storage.set(key, text))
  } catch (error) {
    stored = false
    console.warn(`[ProtectedStorage] ${key} 未能保存:`, error)
  }
  pending.count -= 1
  if (pending.count === 0) writes.delete(key)
  return { stored, overruledBy: pending.overruledBy }
}

function put(key: string, text: string | null): void {
  if (getProtected(key) === text) return
  if (text === null) entries.delete(key)
  else entries.set(key, text)
  for (const listener of listeners) listener(key, text)
}
