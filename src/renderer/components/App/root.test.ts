/*
 * Tests for the start and for the list of generated files, run against a fresh test storage and
 * window. The modules under test are imported inside each test, after `beforeEach` has prepared
 * what they use.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../../storage/testStorage'

let storage: ReturnType<typeof createTestStorage>

beforeEach(() => {
  vi.unstubAllGlobals()
  storage = createTestStorage()
  openTestWindow()
})

it('drops the proxy of an earlier release once, and applies the one chosen since at every start', async () => {
  // Stored before the first call, so it counts as left behind: that call passes '' and the later
  // one the newly chosen proxy.
  storage.plain.set('httpProxy', 'http://left-behind')
  const { applyStoredProxy } = await import('./storedProxy')
  const { setSetting } = await import('../../storage/settingsDb')
  const setProxy = vi.fn(() => Promise.resolve(true))
  await applyStoredProxy(setProxy)
  setSetting('httpProxy', 'http://chosen')
  await applyStoredProxy(setProxy)
  expect(setProxy.mock.calls).toEqual([[''], ['http://chosen']])
})

it('lists a generated file once, as it was written last, and every image', async () => {
  const { withArtifact } = await import('../../stores/artifacts')
  const generated = [
    { name: 'a.docx', path: '/w/a.docx', type: 'docx' },
    { name: 'a.docx', path: '/w/a.docx', type: 'docx' },
    { name: 'x', path: '', type: 'image' },
    { name: 'x', path: '', type: 'image' },
    { name: 'nowhere', path: '', type: 'md' },
  ].map((info, at) => ({ ...info, html: `${at}`, size: 1, conversationId: '' }))
  // `html` holds the index, so 'art-1 … 1' shows that the second write won but kept the first id.
  // Images without a path stay separate, while the pathless 'md' entry is dropped.
  const list = generated.reduce(withArtifact, [])
  expect(list.map(({ id, name, html }) => `${id} ${name} ${html}`)).toEqual([
    'art-1 a.docx 1',
    'art-2 x 2',
    'art-3 x 3',
  ])
})
