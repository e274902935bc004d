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
  const list = generated.reduce(withArtifact, [])
  expect(list.map(({ id, name, html }) => `${id} ${name} ${html}`)).toEqual([
    'art-1 a.docx 1',
    'art-2 x 2',
    'art-3 x 3',
  ])
})
