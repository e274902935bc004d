import { parseRecord } from '../../shared/record'
import type { Unsubscribe } from '../../shared/result'
import { compareStores } from './compareStores'
import { resultOf } from './indexedDb'
import { storeWithRetry } from './storeWithRetry'
import { pageDatabase } from './pageDatabase'

const FLUSH_DELAY_MS = 300
const RETRY_DELAY_MS = 5000
const RECORDS = 'settings'

/** The key under which the browser's database stores the times of the last changes. */
const TIMES = 'quorvel_setting_times'

const database = pageDatabase('quorvel_settings_db', 'settings')
const cache = new Map<string, string>()
const times = new Map<string, number>()
/** Keys that have changed since the last write to the browser's database. */
const dirty = new Set<string>()
const listeners = new Set<() => void>()
/** Changes to list settings that wait until the stored list has been read. */
const postponed: { key: string; change: (stored: string | null) => string }[] = []

let loading: Promise<boolean> | undefined
let isLoaded = false
let flushTimer: ReturnType<typeof setTimeout> | undefined
let writing = Promise.resolve()

/**
 * Returns a setting from memory. Settings are strings. Each change is stored in the user-data folder, which
 * all windows and browsers share, and shortly afterwards in the browser's own database.
 */
export function getSetting(key: string): string | null {
  const name = currentKey(key)
  const known = cache.get(name)
  if (known !== undefined || dirty.has(name)) return known ?? null
  const kept = storedCopy(name)
  if (kept !== null) cache.set(name, kept)
  return kept
}

export function setSetting(key: string, value: string): void {
  put(currentKey(key), value)
}

export function removeSetting(key: string): void {
  put(currentKey(key), null)
}

/** Removes all settings of a user. Their keys end with the user's key. */
export function removeSettingsOf(userKey: string): void {
  for (const key of cache.keys()) if (key.endsWith(`:${userKey}`)) put(key, null)
}

/**
 * Changes a setting that contains a list. The change is applied to the stored list once that has been read.
 */
export async function changeSetting(key: string, change: (stored: string | null) => string): Promise<void> {
  await hydrateSettings()
  if (isLoaded || times.has(currentKey(key))) return setSetting(key, change(getSetting(key)))
  postponed.push({ key, change })
  cache.set(currentKey(key), change(getSetting(key)))
  notifyListeners()
}

/** Reads the stored settings. Returns whether all could be read; never rejects, but tries again later. */
export function hydrateSettings(): Promise<boolean> {
  loading ??= readStored()
  return loading
}

async function readStored(): Promise<boolean> {
  if (!isLoaded) await load().catch(() => {})
  const isExchanged = await exchangeWithRecords().then(
    () => true,
    () => false,
  )
  if (isLoaded && isExchanged) return true
  loading = undefined
  setTimeout(() => void hydrateSettings(), RETRY_DELAY_MS)
  return false
}

/** Calls the listener when a setting changes: here, in another window, or by reading the stored ones. */
export function subscribeSettings(listener: () => void): Unsubscribe {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function put(key: string, value: string | null): void {
  const changedAt = Math.max(Date.now(), (times.get(key) ?? 0) + 1) // the clock may have been set back
  remember({ key, value, changedAt })
  windows?.postMessage({ key, value, changedAt } satisfies SettingChange)
  record(key)
}

/** Applies a change, unless there has been a later one, in this window or another. */
function remember({ key, value, changedAt }: SettingChange): void {
  if (changedAt <= (times.get(key) ?? -1)) return
  if (value === null) cache.delete(key)
  else cache.set(key, value)
  times.set(key, changedAt)
  dirty.add(key)
  requestFlush()
  notifyListeners()
}

/**
 * Stores a setting in the user-data folder. A removed one
 * is stored as null, so that no other browser restores it.
 */
function record(key: string): void {
  if (!window.hostApi) return
  storeWithRetry(`setting ${key}`, () =>
    hostApi.database.create(RECORDS, {
      id: key,
      value: cache.get(key) ?? null,
      changedAt: times.get(key) ?? 0,
    }),
  )
}

/**
 * Exchanges settings with the user-data folder, so that both have the latest values. The value that was set last wins,
 * because either place can have missed changes: the folder while it couldn't be written, the browser's database while
 * another browser was used.
 */
async function exchangeWithRecords(): Promise<void> {
  if (!window.hostApi) return
  const { items } = await hostApi.database.findAll(RECORDS, { fields: ['changedAt'] })
  const records = items.map(({ id, changedAt }) => ({ id, changedAt: Number(changedAt) || 0 }))
  const own = [...new Set([...cache.keys(), ...times.keys()])].map((id) => ({
    id,
    changedAt: times.get(id) ?? -1, // stored by an earlier version, without a time
  }))
  const { toPull, toPush } = compareStores(own, records)
  await Promise.all(toPull.map(applyRecord))
  if (isLoaded) toPush.forEach(record)
  else changePostponed((key) => toPull.includes(key))
}

async function applyRecord(key: string): Promise<void> {
  const record = await hostApi.database.findById(RECORDS, key)
  if (!record) return
  const { value, changedAt } = record
  remember({ key, value: typeof value === 'string' ? value : null, changedAt: Number(changedAt) || 0 })
}

function changePostponed(isKnown: (key: string) => boolean): void {
  for (const { key, change } of postponed.splice(0))
    if (isKnown(currentKey(key))) setSetting(key, change(getSetting(key)))
    else postponed.push({ key, change })
}

function notifyListeners(): void {
  for (const listener of listeners) listener()
}

function requestFlush(): void {
  flushTimer ??= setTimeout(flush, FLUSH_DELAY_MS)
}

function flush(): void {
  clearTimeout(flushTimer)
  flushTimer = undefined
  writing = writing.then(writeChanges)
}

async function writeChanges(): Promise<void> {
  const changes = new Map([...dirty].map((key) => [key, cache.get(key)]))
  if (changes.size === 0) return
  try {
    await database.run('readwrite', async (store) => {
      for (const [key, value] of changes) {
        if (value === undefined) store.delete(key)
        else store.put(value, key)
      }
      store.put(JSON.stringify(Object.fromEntries(times)), TIMES)
      store.transaction.commit() // the page may be closing
    })
  } catch {
    return // the keys stay in `dirty`, and the next flush writes them
  }
  for (const [key, written] of changes) {
    if (cache.get(key) !== written) {
      requestFlush()
      continue
    }
    dirty.delete(key)
    removeStoredCopy(key)
  }
}

async function load(): Promise<void> {
  const records = await database.run('readonly', async (store) => {
    const [keys, values] = await Promise.all([resultOf(store.getAllKeys()), resultOf(store.getAll())])
    return keys.map((key, index) => ({ key: String(key), value: String(values[index]) }))
  })
  for (const { key } of postponed) cache.delete(currentKey(key)) // these values were only temporary
  const stored = records.find(({ key }) => key === TIMES)
  for (const [key, time] of Object.entries(parseRecord(stored?.value) ?? {}))
    if (!dirty.has(key)) times.set(key, Number(time))
  const former = records.filter(({ key }) => currentKey(key) !== key)
  const present = records.filter(({ key }) => currentKey(key) === key && key !== TIMES)
  for (const { key, value } of [...former, ...present]) {
    const name = currentKey(key)
    if (!dirty.has(name)) cache.set(name, value)
    removeStoredCopy(name)
  }
  isLoaded = true
  changePostponed(() => true)
  if (dirty.size > 0) requestFlush()
  notifyListeners()
  // The old keys are still read as the new ones.
  if (former.length > 0) await renameRecords(former).catch(() => {})
}

function renameRecords(former: { key: string; value: string }[]): Promise<void> {
  return database.run('readwrite', async (store) => {
    for (const { key, value } of former) {
      const name = currentKey(key)
      if ((await resultOf(store.getKey(name))) === undefined) store.put(value, name)
      store.delete(key)
    }
  })
}

/** Replaces the key prefix of an earlier version. */
function currentKey(key: string): string {
  return key.replace(/^mervane_/, 'quorvel_')
}

/** Reads a setting from localStorage, where earlier versions and pages without IndexedDB keep them. */
function storedCopy(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

function removeStoredCopy(key: string): void {
  try {
    localStorage.removeItem(key)
  } catch {
    // localStorage isn't available
  }
}

interface SettingChange {
  key: string
  value: string | null
  changedAt: number
}

const windows = typeof BroadcastChannel === 'undefined' ? undefined : new BroadcastChannel('quorvel_settings')
windows?.addEventListener('message', ({ data }: MessageEvent<SettingChange>) => remember(data))

for (const event of ['pagehide', 'beforeunload']) window.addEventListener(event, flush)
