import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../storage/testStorage'

let storage: ReturnType<typeof createTestStorage>
/**
 * In this file the name hides the global window, so events are sent to the test's own event
 * target.
 */
let window: EventTarget
beforeEach(() => {
  vi.unstubAllGlobals()
  storage = createTestStorage()
  window = openTestWindow()
})

it('typing speeds are kept after a restart', async () => {
  vi.resetModules()
  const before = await import('./useAppSettingsStore')
  before.useAppSettingsStore.getState().setTypingNormalSpeed(4)
  window.dispatchEvent(new Event('pagehide'))
  await storage.written()
  // Clearing the module registry makes the next imports build a new store that starts from the
  // defaults, so a speed of 4 can only come from what was stored.
  vi.resetModules()
  const after = await import('./useAppSettingsStore')
  // settingsDb is imported here, after the reset, so that it is the same instance that the new
  // store uses.
  await (await import('../storage/settingsDb')).hydrateSettings()
  // The interval was never changed, but its default of 18 is stored along with the speed.
  expect(after.useAppSettingsStore.getState()).toMatchObject({ typingNormalSpeed: 4, typingIntervalMs: 18 })
})

it('application settings stay within their limits', async () => {
  const { useAppSettingsStore } = await import('./useAppSettingsStore')
  const store = useAppSettingsStore.getState()
  store.setEditorFontSize(100)
  store.setAiMaxTokens(100)
  store.setTerminalScrollback(10)
  store.setTypingIntervalMs(1)
  store.setActiveSection('editor')
  // The state is fetched again because each change creates a new state object, and the earlier one
  // keeps its old values.
  expect(useAppSettingsStore.getState()).toMatchObject({
    editorFontSize: 48,
    aiMaxTokens: 256,
    terminalScrollback: 100,
    typingIntervalMs: 3,
  })
  // A reset restores the settings but leaves the open section as it is.
  store.resetAll()
  expect(useAppSettingsStore.getState()).toMatchObject({ editorFontSize: 14, activeSection: 'editor' })
})
