/*
 * Checks that the pages of a scanned PDF are sent as images only if the caller says that the model
 * supports them.
 */
import { expect, it } from 'vitest'
import { scannedPdf } from '../../../base/documents/testScan'
import { withOwnFiles } from './attachments'

it('sends pages of a scanned PDF to a model that supports images, and a note to others', async () => {
  const file = { name: '发票.pdf', base64: `data:application/pdf;base64,${scannedPdf().toString('base64')}` }
  const asked = [{ role: 'user' as const, content: '金额是多少？', files: [file] }]
  const [seen] = await withOwnFiles(asked, true)
  expect(seen?.content).toEqual([
    { type: 'text', text: '金额是多少？' },
    { type: 'text', text: expect.stringContaining('多半是扫描的图片') as string },
    {
      type: 'image_url',
      image_url: { url: expect.stringMatching(/^data:image\/png;base64,iVBOR/) as string },
    },
  ])
  // Without the second argument no pages are drawn, so the content stays a plain string instead of
  // a list of blocks.
  const [unseen] = await withOwnFiles(asked)
  expect(unseen?.content).toContain('多半是扫描的图片')
})
