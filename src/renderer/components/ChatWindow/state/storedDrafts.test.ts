import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../../../storage/testStorage'

beforeEach(() => {
  vi.unstubAllGlobals()
  createTestStorage()
  openTestWindow()
})

it('keeps the drafts of other windows', async () => {
  vi.useFakeTimers()
  const { storeDrafts, storedDrafts } = await import('./storedDrafts')
  const { setSetting } = await import('../../../storage/settingsDb')
  storeDrafts({ mine: () => '早上好', sent: () => '' })
  setSetting('quorvel_drafts:anonymous', JSON.stringify({ theirs: '晚上好', sent: '去吧' }))
  vi.runAllTimers()
  expect(storedDrafts()).toEqual({ mine: '早上好', theirs: '晚上好' })
  vi.useRealTimers()
})
