/*
 * Simulates a restart by importing the typing speed store twice over one test storage, which is
 * renewed before each test.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../storage/testStorage'

let storage: ReturnType<typeof createTestStorage>
let window: EventTarget
beforeEach(() => {
  vi.unstubAllGlobals()
  storage = createTestStorage()
  window = openTestWindow()
})

it('keeps the typing speed after a restart, within its limits', async () => {
  vi.resetModules()
  const before = await import('./typingSpeed')
  before.changeTypingSpeed({ typingNormalSpeed: 4 })
  before.changeTypingSpeed({ typingIntervalMs: 1 })
  window.dispatchEvent(new Event('pagehide'))
  await storage.written()
  // Without this, the second import would return the same module, with its state still in memory.
  vi.resetModules()
  const after = await import('./typingSpeed')
  await (await import('../storage/settingsDb')).hydrateSettings()
  // The interval of 1 is raised to its minimum of 3; the unchanged accelerated speed stays at 10.
  expect(after.useTypingSpeed.getState()).toEqual({
    ...{ typingNormalSpeed: 4, typingAcceleratedSpeed: 10, typingIntervalMs: 3 },
  })
})
