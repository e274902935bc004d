import { readFile } from 'node:fs/promises'
import type { IXmlableObject, PageNumberEstimator } from 'docx'
import { estimatePageNumbersWith } from 'docx/layout'
import { bookmarksOf, childrenOf, rowsOf, withRows } from './documentXml'
import { isLongTable, sampleOf, withoutWholePages } from './longTable'
import type { StandIn } from './findStandIns'
import type { WordFormat } from '../wordFormat'

/** A heading stays on one page with the text after it, or with the first rows of a table. */
const keptBlocks = 3
const keptRows = 20

type LayOut = (blocks: IXmlableObject[]) => ReadonlyMap<string, string>

/**
 * Finds the pages for the table of contents, so that it is complete before Word updates it. To lay out a
 * document takes far longer than to write it, so what can't move a heading is left out.
 */
export async function contentsPages(fonts: StandIn[], format: WordFormat): Promise<PageNumberEstimator> {
  const files = await Promise.all(fonts.map(async ({ name, file }) => ({ name, data: await readFile(file) })))
  const estimate = estimatePageNumbersWith({ guess: true, fonts: files })
  return (document, context) => {
    const layOut: LayOut = (blocks) => estimate({ 'w:body': blocks }, context).bookmarks
    const blocks = whatMovesHeadings(childrenOf(document, 'w:body'))
    const pages = blocks.some(isLongTable) ? pagesBehindTables(blocks, format, layOut) : layOut(blocks)
    return { bookmarks: pages }
  }
}

function whatMovesHeadings(blocks: IXmlableObject[]): IXmlableObject[] {
  const end = blocks.findLastIndex((block) => bookmarksOf(block).length > 0) + 1
  const section = blocks.filter((block) => 'w:sectPr' in block)
  const next = blocks.slice(end, end + keptBlocks).filter((block) => !section.includes(block))
  const withFirstRows = (block: IXmlableObject) =>
    'w:tbl' in block ? withRows(block, rowsOf(block).slice(0, keptRows)) : block
  return [...blocks.slice(0, end), ...next.map(withFirstRows), ...section]
}

/** Leaves whole pages of long tables out, and counts them for the headings that follow. */
function pagesBehindTables(blocks: IXmlableObject[], format: WordFormat, layOut: LayOut) {
  const nameOf = (index: number) => `table${index}`
  const sample = layOut(blocks.map((block, at) => (isLongTable(block) ? sampleOf(block, nameOf(at)) : block)))
  const leftOut = new Map<string, number>()
  let count = 0
  const shortened = blocks.map((block, at) => {
    for (const name of bookmarksOf(block)) leftOut.set(name, count)
    if (!isLongTable(block)) return block
    const { table, pages } = withoutWholePages(block, nameOf(at), sample, format.bodySize * 10)
    count += pages
    return table
  })
  const found = layOut(shortened)
  return new Map(Array.from(found, ([name, page]) => [name, String(Number(page) + (leftOut.get(name) ?? 0))]))
}
