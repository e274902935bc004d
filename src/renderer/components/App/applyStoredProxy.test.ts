import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../../storage/testStorage'

let storage: ReturnType<typeof createTestStorage>

beforeEach(() => {
  vi.unstubAllGlobals()
  storage = createTestStorage()
  openTestWindow()
})

it('drops the proxy of an earlier release once, and applies the one chosen since at every start', async () => {
  storage.plain.set('httpProxy', 'http://left-behind')
  const { applyStoredProxy } = await import('./applyStoredProxy')
  const { setSetting } = await import('../../storage/settingsDb')
  const setProxy = vi.fn(() => Promise.resolve(true))
  await applyStoredProxy(setProxy)
  setSetting('httpProxy', 'http://chosen')
  await applyStoredProxy(setProxy)
  expect(setProxy.mock.calls).toEqual([[''], ['http://chosen']])
})
