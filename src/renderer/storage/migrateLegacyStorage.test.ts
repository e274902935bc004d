/*
 * Runs the migration against simulated browser storage and compares what is left under the old and
 * current names. Importing the module already starts the migration, so a test must fill `storage`
 * before it calls `migrate`.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from './testStorage'

let storage: ReturnType<typeof createTestStorage>

beforeEach(() => {
  vi.unstubAllGlobals()
  storage = createTestStorage()
})

async function migrate() {
  openTestWindow()
  await (await import('./migrateLegacyStorage')).migrateLegacyStorage()
  // `moveDatabase` doesn't wait for the deletion of the old database, so give it a turn of the
  // event loop.
  await new Promise((resolve) => setTimeout(resolve))
}

it('renames old keys, but keeps existing new ones', async () => {
  // `mervane_x` is dropped because `quorvel_x` already holds '2'. `my_mervane_z` stays because a
  // prefix counts only at the start of a key.
  const former = { mervane_x: '1', quorvel_x: '2', rzd_y: '3', 'mervane.usage.v1': '4', my_mervane_z: '5' }
  for (const [key, text] of Object.entries(former)) storage.plain.set(key, text)
  await migrate()
  expect(Object.fromEntries(storage.plain)).toEqual({
    quorvel_x: '2',
    quorvel_y: '3',
    'quorvel.usage.v1': '4',
    my_mervane_z: '5',
  })
})

it('moves old databases without replacing existing data', async () => {
  storage.put('rzd_settings_db', 'settings', { theme: 'old', font: 'large' }, 3)
  storage.put('quorvel_settings_db', 'settings', { theme: 'new' }, 5)
  storage.put('rzd_chat_db', 'conversations', { 'all:ann': [{ id: 'a', title: 'old' }, { id: 'b' }] })
  storage.put('quorvel_chat_db', 'conversations', { 'all:ann': [{ id: 'a', title: 'new' }] })
  // Without records nothing is copied, so no current cache database appears.
  storage.put('rzd_markdown_cache', 'renders', {})
  await migrate()
  const setting = (key: string) => storage.read('quorvel_settings_db', 'settings', key)
  expect([setting('theme'), setting('font')]).toEqual(['new', 'large'])
  expect(storage.read('quorvel_chat_db', 'conversations', 'all:ann')).toEqual([
    { id: 'a', title: 'new' },
    { id: 'b' },
  ])
  expect(storage.names()).toEqual(['quorvel_settings_db', 'quorvel_chat_db'])
})

it('keeps an old database that can’t be moved', async () => {
  storage.put('rzd_settings_db', 'settings', { theme: 'old' })
  // Reading the old database now fails, which ends the move before the deletion is reached.
  storage.failures.open = true
  await migrate()
  expect(storage.names()).toEqual(['rzd_settings_db'])
})
