/*
 * Checks the page's copy of the credentials against a simulated main process, whose entries are in
 * `page.secrets`, and against plain localStorage entries. `createTestPage` must come before
 * `loadServices`, because loading reads those entries and starts the moves out of plain storage.
 * `page.changeElsewhere` stands for a change by another window.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createTestPage, loadServices } from '../services/testPage'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it('reads synchronously after loading, and reports the changes of all windows', async () => {
  const page = createTestPage({ ai_api_key: 'a' })
  const { storage } = await loadServices()
  const changes: unknown[] = []
  storage.onProtectedChange((key, text) => changes.push([key, text]))

  expect(storage.getProtected('ai_api_key')).toBe('a')
  await storage.setProtected('ai_api_key', 'b')
  page.changeElsewhere('ai_api_key', null)

  expect(storage.getProtected('ai_api_key')).toBeNull()
  expect(changes).toEqual([
    ['ai_api_key', 'b'],
    ['ai_api_key', null],
  ])
})

it('starts without the stored entries, and keeps changes made before they arrive', async () => {
  const page = createTestPage({ kept: 'old', removed: 'old', set: 'old' })
  let resolveEntries = (_read: { entries: Record<string, string>; isComplete: boolean }) => {}
  page.hostApi.protectedStorage.getAll.mockReturnValue(new Promise((resolve) => (resolveEntries = resolve)))
  const { storage } = await loadServices()

  expect(storage.isProtectedStorageRead()).toBe(false)
  // `write` updates the page's copy and marks the key in `changed` before its first await, so
  // these calls needn't be awaited.
  void storage.setProtected('set', 'new')
  void storage.removeProtected('removed')
  // The read delivers old values for all three keys, but the two in `changed` are skipped.
  resolveEntries({ entries: { kept: 'old', removed: 'old', set: 'old' }, isComplete: true })
  await storage.readProtectedStorage()

  expect(['kept', 'removed', 'set'].map(storage.getProtected)).toEqual(['old', null, 'new'])
})

it('deletes credentials from plain storage only after they were stored safely', async () => {
  const page = createTestPage(
    { auth_session: 'current' },
    { server_device_id: 'dev_1', auth_session: 'former', server_jwt_token: 'token' },
  )
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Only the token's write fails, so `setProtected` returns false for it and its plain copy must
  // survive.
  page.hostApi.protectedStorage.set.mockImplementation((key: string, text: string) =>
    key === 'server_jwt_token'
      ? Promise.reject(new Error('locked'))
      : Promise.resolve(void page.secrets.set(key, text)),
  )
  const { storage } = await loadServices()
  // Loading doesn't await the moves.
  await vi.waitFor(() => expect(page.plainEntries.has('server_device_id')).toBe(false))

  expect(page.secrets.get('server_device_id')).toBe('dev_1')
  // The protected entry wins; 'former' is deleted from plain storage without being written.
  expect(storage.getProtected('auth_session')).toBe('current')
  expect(page.plainEntries.get('server_jwt_token')).toBe('token')
  expect(page.plainEntries.has('auth_session')).toBe(false)
})

it("keeps another window's removal during a replacement", async () => {
  const page = createTestPage({ auth_session: 'one' })
  const { storage } = await loadServices()
  const replacing = storage.replaceProtected('auth_session', 'one', 'two')
  // A write is pending, so the removal is only noted in `overruledBy`. Once that write ends,
  // `replaceProtected` writes the removal again.
  page.changeElsewhere('auth_session', null)
  page.secrets.set('auth_session', 'two') // the replacement reached the main process after the removal
  await replacing

  expect(storage.getProtected('auth_session')).toBeNull()
  expect(page.secrets.has('auth_session')).toBe(false)
  // The entry is now null instead of 'one', so this returns before writing.
  await storage.replaceProtected('auth_session', 'one', 'three')
  expect(page.secrets.has('auth_session')).toBe(false)
})

it.each([
  ['another service', 'old.test', false],
  ['the same service', 'cloud.test', true],
])('keeps tokens only for the service that issued them: %s', async (_, host, isKept) => {
  const tokens = { auth_session: 's', server_jwt_token: 't' }
  // If the remembered host differs from the one in use, the session and the token are removed, but
  // the device ID stays.
  const page = createTestPage({ ...tokens, server_device_id: 'dev_1' }, { quorvel_service_host: host })
  await loadServices()
  expect(Object.fromEntries(page.secrets)).toEqual({ ...(isKept && tokens), server_device_id: 'dev_1' })
})
