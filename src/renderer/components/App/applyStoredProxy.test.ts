/*
 * Runs applyStoredProxy twice on the same test storage, to tell the first start from later ones.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../../storage/testStorage'

let storage: ReturnType<typeof createTestStorage>

beforeEach(() => {
  vi.unstubAllGlobals()
  storage = createTestStorage()
  openTestWindow()
})

it('deletes the proxy of an earlier version once, and applies the current one at every start', async () => {
  storage.plain.set('httpProxy', 'http://left-behind')
  // Imported inside the test, after beforeEach has set up the storage and window.
  const { applyStoredProxy } = await import('./applyStoredProxy')
  const { setSetting } = await import('../../storage/settingsDb')
  const setProxy = vi.fn(() => Promise.resolve(true))
  await applyStoredProxy(setProxy)
  setSetting('httpProxy', 'http://chosen')
  await applyStoredProxy(setProxy)
  // The empty call comes from the reset; the old address is never applied.
  expect(setProxy.mock.calls).toEqual([[''], ['http://chosen']])
})
