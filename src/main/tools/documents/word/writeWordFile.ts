import { writeWhole } from '../../../base/files/writeWhole'
import type { DrawDiagram } from '../diagrams/createDiagramPainter'
import { packOfficeFile } from '../packOfficeFile'
import { markdownToDocxSections } from './markdown/markdownToDocxSections'
import { generateHtml } from './generateHtml'
import { prepareWordDocument } from './prepareWordDocument'

/** Writes Markdown as a Word file. Returns how it looks, and what isn't as it was written. */
export async function writeWordFile({
  markdown,
  title,
  path,
  drawDiagram,
}: {
  markdown: string
  title: string
  path: string
  drawDiagram?: DrawDiagram
}): Promise<{ html: string; notes: string[] }> {
  const sections = markdownToDocxSections(markdown)
  const { document, notes } = await prepareWordDocument({ title, sections }, { drawDiagram })
  await writeWhole(path, await packOfficeFile({ kind: 'word', document }))
  return { html: generateHtml(document), notes }
}
