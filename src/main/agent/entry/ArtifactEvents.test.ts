/*
 * Feeds tool results to ArtifactEvents and compares what reaches a page that merely records its
 * messages. Real files in a temporary folder are needed, because listed files and Markdown copies
 * are announced only if they exist on disk.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { TaskPage } from '../task/TaskPage'
import { StreamingManager } from '../task/stream/StreamingManager'
import { ArtifactEvents } from './ArtifactEvents'

test('sends documents, images and the Markdown copies of documents to the page', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'artifacts-'))
  const stream = new StreamingManager('t')
  const sent: unknown[][] = []
  const page = { send: (...values: unknown[]) => sent.push(values) } as unknown as TaskPage
  const news = new ArtifactEvents({ stream, page }, 'conv-1')

  // Leaves no trace in sent, since this tool makes no documents.
  news.onResult({ makesDocuments: false }, {}, { success: true, path: '/ws/src/a.ts' })
  const [word, copy, image] = ['合同.docx', '合同.md', 'a.png'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ]
  for (const path of [word, copy, image]) await writeFile(path, 'text')
  news.onResult(
    { makesDocuments: true },
    {},
    { path: word, filename: '合同.docx', size: 9, htmlContent: '<p>' },
  )
  // The second path was never written, so it must be skipped without a message.
  news.onResult({ makesDocuments: true }, {}, { files: [image, join(folder, 'gone.png')] })
  await news.announceMarkdownCopies()
  // onResult does not wait for the files it looks up, so the image may arrive late. The four
  // messages are two for the Word file and one each for image and copy.
  await vi.waitFor(() => expect(sent).toHaveLength(4))
  expect(sent.slice(0, 2)).toEqual([
    [
      'artifact',
      'onGenerated',
      { name: '合同.docx', path: word, type: 'docx', html: '<p>', size: 9, conversationId: 'conv-1' },
    ],
    ['docx', 'onPreviewUpdate', { title: '合同', html: '<p>', docxPath: word, size: 9, source: 'agent' }],
  ])
  // Image and copy may arrive in either order, hence the sorting.
  expect(
    sent
      .slice(2)
      .map(([, , file]) => (file as { path: string }).path)
      .toSorted(),
  ).toEqual([image, copy].toSorted())
  await rm(folder, { recursive: true })
})
