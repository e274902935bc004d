import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../storage/testStorage'

beforeEach(() => {
  vi.unstubAllGlobals()
  createTestStorage()
  openTestWindow()
})

it('application settings stay within their limits', async () => {
  const { useAppSettingsStore } = await import('./useAppSettingsStore')
  const store = useAppSettingsStore.getState()
  store.setEditorFontSize(100)
  store.setAiMaxTokens(100)
  store.setTerminalScrollback(10)
  store.setTypingIntervalMs(1)
  store.setActiveSection('editor')
  expect(useAppSettingsStore.getState()).toMatchObject({
    editorFontSize: 48,
    aiMaxTokens: 256,
    terminalScrollback: 100,
    typingIntervalMs: 3,
  })
  store.resetAll()
  expect(useAppSettingsStore.getState()).toMatchObject({ editorFontSize: 14, activeSection: 'editor' })
})
