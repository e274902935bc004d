/*
 * Checks the limits and fallbacks of three renderer stores: settings, token usage and model
 * presets. Each test imports its store only after `beforeEach` has set up empty storage and a
 * window, and works through `getState()` without rendering anything. The usage test also fills the
 * storage before its import, and reads back what the store has written.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../storage/testStorage'

let storage: ReturnType<typeof createTestStorage>

beforeEach(() => {
  vi.unstubAllGlobals()
  storage = createTestStorage()
  openTestWindow()
})

it('application settings stay within their limits', async () => {
  const { useAppSettingsStore } = await import('./useAppSettingsStore')
  const store = useAppSettingsStore.getState()
  // Four of these values lie outside their ranges and are moved to the nearest limit: 100 becomes
  // 48 here, and 10 lines of scrollback become 100.
  store.setEditorFontSize(100)
  store.setAiMaxTokens(100)
  store.setTerminalScrollback(10)
  store.setTypingIntervalMs(1)
  store.setEditorCodeTheme('Monokai')
  store.setActiveSection('editor')
  expect(useAppSettingsStore.getState()).toMatchObject({
    editorFontSize: 48,
    aiMaxTokens: 256,
    terminalScrollback: 100,
    typingIntervalMs: 3,
    editorCodeTheme: 'Monokai',
  })
  // A reset restores the values but leaves the user in the open section.
  store.resetAll()
  expect(useAppSettingsStore.getState()).toMatchObject({ editorFontSize: 14, activeSection: 'editor' })
})

it('the usage tally takes what it can read and keeps the last 2000 records', async () => {
  const records = Array.from({ length: 2000 }, (_, ts) => ({ ts, tokens: 1 }))
  // The unreadable total counts as 0, so a request of 80 tokens gives 80. The balance stops at 0
  // instead of falling to 50 - 80 = -30.
  storage.plain.set('quorvel.usage.v1', JSON.stringify({ totalTokens: 'many', balanceTokens: 50, records }))
  const { useUsageStore } = await import('./useUsageStore')
  // This is record 2001, so the oldest one, with `ts` 0, is dropped.
  useUsageStore.getState().recordRequest(80)
  const kept = JSON.parse(storage.plain.get('quorvel.usage.v1') ?? '') as { records: unknown[] }
  expect(kept).toMatchObject({ totalTokens: 80, totalRequests: 1, balanceTokens: 0 })
  expect([kept.records.length, kept.records[0]]).toEqual([2000, { ts: 1, tokens: 1 }])
})

it('finds the active model among the built-in and the custom ones', async () => {
  const { useModelPresetsStore } = await import('./useModelPresetsStore')
  const { getState } = useModelPresetsStore
  const own = { ...getState().models[0]!, id: 'mine', name: 'Mine', provider: 'custom' }
  expect(getState().getActiveModel()?.name).toBe('DeepSeek Chat')
  // An id that no model has yet is accepted, but there is no active model until one with this id
  // is added.
  getState().setActiveModel('mine')
  expect(getState().getActiveModel()).toBeUndefined()
  getState().addCustomModel(own)
  expect(getState().getActiveModel()).toEqual({ ...own, isBuiltIn: false })
  expect(
    getState()
      .getEnabledProviders()
      .map(({ id }) => id),
  ).not.toContain('custom')
})
