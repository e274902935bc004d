/*
 * Checks how generated files are merged into the stored artifact list, and which of them are
 * forgotten along with their conversations.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../../storage/testStorage'

beforeEach(() => {
  vi.unstubAllGlobals()
  createTestStorage()
  openTestWindow()
})

it('lists each generated file once with its latest content, and every image', async () => {
  const { withArtifact } = await import('./artifacts')
  const generated = [
    { name: 'a.docx', path: '/w/a.docx', type: 'docx' },
    { name: 'a.docx', path: '/w/a.docx', type: 'docx' },
    { name: 'x', path: '', type: 'image' },
    { name: 'x', path: '', type: 'image' },
    { name: 'nowhere', path: '', type: 'md' },
  ].map((info, at) => ({ ...info, html: `${at}`, size: 1, conversationId: '' }))
  // The texts are the indexes "0" to "4". The second docx has a known path, so it replaces the
  // content of art-1 but keeps its id and place. Images without a path can't be matched and are
  // each appended, while the md without one is dropped.
  const list = generated.reduce(withArtifact, [])
  expect(list.map(({ id, name, html }) => `${id} ${name} ${html}`)).toEqual([
    'art-1 a.docx 1',
    'art-2 x 2',
    'art-3 x 3',
  ])
})

it('forgets the texts of deleted conversations, and those that belong to none', async () => {
  const { artifactsOf, forgetArtifactsOf } = await import('./artifacts')
  const { setSetting } = await import('../../storage/settingsDb')
  const list = ['a', 'b', ''].map((conversationId, at) => ({
    id: `art-${at}`,
    conversationId,
    html: '<p>甲方</p>',
  }))
  setSetting('pending_artifacts_v1', JSON.stringify(list))
  await forgetArtifactsOf(['a'])
  expect(['a', 'b', ''].map((id) => artifactsOf(id).length)).toEqual([0, 1, 0])
})
