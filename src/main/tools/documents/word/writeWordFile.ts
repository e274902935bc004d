import { writeWhole } from '../../../base/files/writeWhole'
import type { DrawDiagram } from '../diagrams/createDiagramPainter'
import { packOfficeFile } from '../packOfficeFile'
import { markdownToDocxSections } from './markdown/markdownToDocxSections'
import { generateHtml } from './generateHtml'
import { prepareWordDocument } from './prepareWordDocument'

/** Writes Markdown as a Word file and answers how it looks. */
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
}): Promise<{ html: string }> {
  const sections = markdownToDocxSections(markdown)
  const { document } = await prepareWordDocument({ title, sections }, { drawDiagram })
  await writeWhole(path, await packOfficeFile({ kind: 'word', document }))
  return { html: generateHtml(document) }
}
