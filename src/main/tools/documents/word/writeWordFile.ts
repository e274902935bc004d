import { writeWhole } from '../../../base/files/writeWhole'
import type { Painters } from '../pictures/painters'
import { readPicture, type DrawPicture } from '../pictures/readPicture'
import { packOfficeFile } from '../packOfficeFile'
import { markdownToDocxSections } from './markdown/markdownToDocxSections'
import { generateHtml } from './generateHtml'
import { prepareWordDocument } from './prepareWordDocument'

/**
 * Writes Markdown as a Word file.
 * @returns an HTML preview, and notes about content that couldn't be written
 */
export async function writeWordFile({
  markdown,
  title,
  path,
  painters: { drawDiagram, drawPicture } = {},
}: {
  markdown: string
  title: string
  path: string
  painters?: Painters
}): Promise<{ html: string; notes: string[] }> {
  const sections = markdownToDocxSections(markdown)
  const { document, notes } = await prepareWordDocument(
    { title, sections },
    { drawDiagram, readPicture: (source) => readPublic(source, drawPicture) },
  )
  await writeWhole(path, await packOfficeFile({ kind: 'word', document }))
  return { html: generateHtml(document), notes }
}

/**
 * Reads a picture without downloading URLs that have a query, because the query could send private data from the
 * conversation to a server.
 */
async function readPublic(source: string, drawPicture: DrawPicture | undefined): Promise<string> {
  if (/^\s*https?:[^?]*\?/i.test(source)) throw new Error('地址带有参数，没有自动下载')
  return readPicture(source, { drawPicture })
}
