/*
 * Checks how settings stay consistent between the page's memory, localStorage, the browser's
 * database, other windows and the user-data folder. `openSettings` acts as a window: it needs
 * `storage` and `folder` from the two setup steps, and windows opened in the same test share both.
 * Replacing `storage` while keeping `folder` acts as another browser. Changes reach the browser's
 * database only after a delay, so tests call `flushed` before they look there.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { finishWrites } from '../../main/base/files/jsonFile'
import { RecordStore } from '../../main/storage/records/recordStore'
import { createTestStorage, openTestWindow } from './testStorage'

const DATABASE = 'quorvel_settings_db'
let storage: ReturnType<typeof createTestStorage>

beforeEach(() => {
  vi.unstubAllGlobals()
  storage = createTestStorage()
})

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'settings-'))
  vi.stubEnv('QUORVEL_USER_DATA', folder)
})
afterEach(async () => {
  vi.useRealTimers()
  // Pending file writes must end before their folder is deleted.
  await finishWrites()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

/** Creates an API with the record store in the user-data folder, which all browsers share. */
function hostApi() {
  const store = new RecordStore(folder)
  return {
    database: {
      findAll: (name: string, query: object) => store.collection(name).findAll(query),
      findById: (name: string, id: string) => store.collection(name).findById(id),
      create: (name: string, record: Record<string, unknown>) => store.collection(name).create(record),
    },
  }
}

async function openSettings() {
  const api = hostApi()
  vi.stubGlobal('hostApi', api)
  // `settingsDb` tests `window.hostApi` but calls the global `hostApi`, so both must be set.
  const window = Object.assign(openTestWindow(), { hostApi: api })
  const settings = await import('./settingsDb')
  const flushed = async () => {
    // The module flushes on this event at once instead of after its 300 ms delay.
    window.dispatchEvent(new Event('pagehide'))
    await storage.written()
  }
  return { ...settings, flushed }
}

const inDatabase = (key: string) => storage.read(DATABASE, 'settings', key)

it('prefers unsaved changes to the database, and the database to localStorage', async () => {
  storage.put(DATABASE, 'settings', { uiTheme: 'light', search: 'true' })
  for (const key of ['uiTheme', 'search', 'deepThink']) storage.plain.set(key, 'old')
  const settings = await openSettings()
  // Before loading, the localStorage copy is returned and cached. Loading may replace it, because
  // reading doesn't make a key dirty.
  expect(settings.getSetting('search')).toBe('old')
  settings.setSetting('uiTheme', 'dark')
  await settings.hydrateSettings()
  expect(['uiTheme', 'search', 'deepThink'].map(settings.getSetting)).toEqual(['dark', 'true', 'old'])
  await settings.flushed()
  expect(inDatabase('uiTheme')).toBe('dark')
  // Loading removes the copies of keys it found in the database. `deepThink` wasn't among them, so
  // localStorage still has its only value.
  expect([...storage.plain.keys()]).toEqual(['deepThink'])
})

it('a removed setting stays removed, even if localStorage has a copy', async () => {
  storage.plain.set('httpProxy', 'http://old')
  const settings = await openSettings()
  // The key is now dirty, which keeps `getSetting` from falling back to localStorage. The flush
  // clears that mark but deletes the copy, too.
  settings.removeSetting('httpProxy')
  expect(settings.getSetting('httpProxy')).toBeNull()
  await settings.flushed()
  expect(settings.getSetting('httpProxy')).toBeNull()
  expect(inDatabase('httpProxy')).toBeUndefined()
})

it('renames settings of an earlier version unless the new name exists', async () => {
  storage.put(DATABASE, 'settings', { mervane_a: 'old', quorvel_a: 'new', mervane_b: 'kept' })
  const settings = await openSettings()
  await settings.hydrateSettings()
  await settings.flushed()
  // `getSetting` translates old names, so `mervane_a` reads `quorvel_a`. Its old record is loaded
  // first and then overwritten by 'new'.
  expect([settings.getSetting('mervane_a'), settings.getSetting('quorvel_b')]).toEqual(['new', 'kept'])
  expect(['mervane_a', 'quorvel_a', 'mervane_b', 'quorvel_b'].map(inDatabase)).toEqual([
    undefined,
    'new',
    undefined,
    'kept',
  ])
})

it('changes the stored list, even if loading failed at first', async () => {
  storage.put(DATABASE, 'settings', { items: 'a' })
  const add = (item: string) => (stored: string | null) => (stored ? `${stored},${item}` : item)
  const settings = await openSettings()
  storage.failures.open = true
  await settings.changeSetting('items', add('b'))
  // 'b' is only a temporary value; the change itself waits in `postponed`, as the stored list is
  // still unknown.
  expect(settings.getSetting('items')).toBe('b')
  storage.failures.open = false
  // Loading succeeds now: it discards the temporary 'b', reads 'a' and applies the postponed
  // change, giving 'a,b'. Then 'c' is added.
  await settings.changeSetting('items', add('c'))
  await settings.flushed()
  expect(inDatabase('items')).toBe('a,b,c')
})

it('windows receive each other’s changes', async () => {
  const main = await openSettings()
  await main.hydrateSettings()
  const editor = await openSettings()
  await editor.hydrateSettings()
  const listener = vi.fn()
  main.subscribeSettings(listener)
  editor.setSetting('uiTheme', 'light')
  await vi.waitFor(() => expect(main.getSetting('uiTheme')).toBe('light'))
  expect(listener).toHaveBeenCalled()
})

it('windows that change a setting at the same time agree on the latest value', async () => {
  // Only the date is faked; real timers are still needed for the waits below.
  vi.useFakeTimers({ toFake: ['Date'], now: 1000 })
  const main = await openSettings()
  const editor = await openSettings()
  await editor.hydrateSettings()
  main.setSetting('uiTheme', 'light')
  vi.setSystemTime(1001)
  // The changes carry the times 1000 and 1001. The main window accepts 'dark' as later, and the
  // editor ignores 'light' when it arrives.
  editor.setSetting('uiTheme', 'dark') // before the other window's change has arrived
  await vi.waitFor(() => expect(main.getSetting('uiTheme')).toBe('dark'))
  // Leaves time for the outdated 'light' to arrive, which could otherwise overwrite 'dark' after
  // the check.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(editor.getSetting('uiTheme')).toBe('dark')
})

it('all browsers get the latest value, even if it was removed or the clock was set back', async () => {
  // A new store for each call, so that the value comes from the folder and not from the memory of
  // the window's store.
  const stored = async (key: string) =>
    (await new RecordStore(folder).collection('settings').findById(key))?.value
  vi.useFakeTimers({ toFake: ['Date'], now: 5000 })
  const settings = await openSettings()
  await settings.hydrateSettings()
  for (const key of ['uiTheme', 'search', 'kept']) settings.setSetting(key, 'old')
  // The clock now lags behind the stored time 5000. `put` takes the larger of 2000 and 5000 + 1,
  // so the new changes still count as later.
  vi.setSystemTime(2000)
  settings.setSetting('uiTheme', 'light')
  settings.removeSetting('search')
  await vi.waitFor(async () =>
    expect([await stored('uiTheme'), await stored('search')]).toEqual(['light', null]),
  )

  storage = createTestStorage() // another browser with settings of an earlier version
  // These settings have no times and count as -1, so any record in the folder wins, including the
  // null of the removed `search`. `own` has no record there and is sent to the folder.
  storage.put(DATABASE, 'settings', { uiTheme: 'dark', search: 'true', own: 'one' })
  const elsewhere = await openSettings()
  await elsewhere.hydrateSettings()
  expect(['uiTheme', 'search', 'kept', 'own'].map(elsewhere.getSetting)).toEqual([
    'light',
    null,
    'old',
    'one',
  ])
  await vi.waitFor(async () => expect(await stored('own')).toBe('one'))
  await elsewhere.flushed()
  // Values taken from the folder become dirty like local changes, so the flush writes them to this
  // browser's database.
  expect(inDatabase('uiTheme')).toBe('light')
})

it('changes the list in the user-data folder if the browser’s database can’t be read', async () => {
  await new RecordStore(folder).collection('settings').create({ id: 'items', value: 'a', changedAt: 1 })
  storage.failures.open = true
  const settings = await openSettings()
  // Loading fails, but the exchange with the folder has delivered 'a' and its time. That is enough
  // for `changeSetting` to apply the change at once instead of postponing it.
  await settings.changeSetting('items', (stored) => `${stored},b`)
  expect(settings.getSetting('items')).toBe('a,b')
})
