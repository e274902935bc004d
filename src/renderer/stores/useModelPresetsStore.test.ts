/*
 * Checks that the active model is looked up by its id at the time of the call, among both the
 * built-in and the custom models.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../storage/testStorage'

beforeEach(() => {
  vi.unstubAllGlobals()
  createTestStorage()
  openTestWindow()
})

it('finds the active model among the built-in and the custom ones', async () => {
  const { useModelPresetsStore } = await import('./useModelPresetsStore')
  const { getState } = useModelPresetsStore
  const own = { ...getState().models[0]!, id: 'mine', name: 'Mine', provider: 'custom' }
  expect(getState().getActiveModel()?.name).toBe('DeepSeek Chat')
  getState().setActiveModel('mine')
  // An id can be made active before its model exists; until the model is added, the lookup finds
  // nothing.
  expect(getState().getActiveModel()).toBeUndefined()
  getState().addCustomModel(own)
  expect(getState().getActiveModel()).toEqual({ ...own, isBuiltIn: false })
  // Adding a model doesn't create an entry for its provider.
  expect(
    getState()
      .getEnabledProviders()
      .map(({ id }) => id),
  ).not.toContain('custom')
})
