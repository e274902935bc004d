/*
 * Checks that delayed drafts are merged with stored ones, and that closing the page stores them
 * without the delay. The module is imported inside the tests because it adds its listener to
 * `window` while loading.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../../../storage/testStorage'

let page: EventTarget

beforeEach(() => {
  vi.unstubAllGlobals()
  createTestStorage()
  page = openTestWindow()
})

it('keeps the drafts of other windows', async () => {
  vi.useFakeTimers()
  const { storeDrafts, storedDrafts } = await import('./storedDrafts')
  const { setSetting } = await import('../../../storage/settingsDb')
  storeDrafts({ mine: () => '早上好', sent: () => '' })
  // Written during the delay. The empty `sent` then removes this stored one, while `theirs`
  // survives.
  setSetting('quorvel_drafts:anonymous', JSON.stringify({ theirs: '晚上好', sent: '去吧' }))
  vi.runAllTimers()
  expect(storedDrafts()).toEqual({ mine: '早上好', theirs: '晚上好' })
  vi.useRealTimers()
})

it('stores what was typed just before the page is closed', async () => {
  const { storeDrafts, storedDrafts } = await import('./storedDrafts')
  storeDrafts({ mine: () => '还没写完' })
  // No timer runs here, so the listener must have written.
  page.dispatchEvent(new Event('beforeunload'))
  expect(storedDrafts()).toEqual({ mine: '还没写完' })
})
