import { readFile } from 'node:fs/promises'
import type { IXmlableObject, PageNumberEstimator } from 'docx'
import { estimatePageNumbersWith } from 'docx/layout'
import { bookmarksOf, childrenOf, rowsOf, withRows } from './documentXml'
import { isLongTable, sampleOf, withoutWholePages } from './longTable'
import type { SubstituteFont } from './findSubstituteFonts'
import type { WordFormat } from '../wordFormat'

/**
 * Word keeps a heading on the same page as the next blocks or the first rows of a table, so those are needed to find
 * its page.
 */
const blocksAfterHeading = 3
const rowsAfterHeading = 20

type LayOut = (blocks: IXmlableObject[]) => ReadonlyMap<string, string>

/**
 * Estimates the page numbers for the table of contents, so that they are correct before Word updates them.
 * Calculating the layout takes much longer than writing the file, so content that doesn't affect the position of a
 * heading is left out.
 */
export async function contentsPages(
  fonts: SubstituteFont[],
  format: WordFormat,
): Promise<PageNumberEstimator> {
  const files = await Promise.all(fonts.map(async ({ name, file }) => ({ name, data: await readFile(file) })))
  const estimate = estimatePageNumbersWith({ guess: true, fonts: files })
  return (document, context) => {
    const layOut: LayOut = (blocks) => estimate({ 'w:body': blocks }, context).bookmarks
    const blocks = blocksAffectingHeadings(childrenOf(document, 'w:body'))
    const pages = blocks.some(isLongTable) ? pagesAfterTables(blocks, format, layOut) : layOut(blocks)
    return { bookmarks: pages }
  }
}

function blocksAffectingHeadings(blocks: IXmlableObject[]): IXmlableObject[] {
  const end = blocks.findLastIndex((block) => bookmarksOf(block).length > 0) + 1
  const section = blocks.filter((block) => 'w:sectPr' in block)
  const next = blocks.slice(end, end + blocksAfterHeading).filter((block) => !section.includes(block))
  const withFirstRows = (block: IXmlableObject) =>
    'w:tbl' in block ? withRows(block, rowsOf(block).slice(0, rowsAfterHeading)) : block
  return [...blocks.slice(0, end), ...next.map(withFirstRows), ...section]
}

/**
 * Calculates the layout without most pages of long tables, and adds these pages to the page numbers of the headings
 * after them.
 */
function pagesAfterTables(blocks: IXmlableObject[], format: WordFormat, layOut: LayOut) {
  const nameOf = (index: number) => `table${index}`
  const sample = layOut(blocks.map((block, at) => (isLongTable(block) ? sampleOf(block, nameOf(at)) : block)))
  const skippedPages = new Map<string, number>()
  let count = 0
  const shortened = blocks.map((block, at) => {
    for (const name of bookmarksOf(block)) skippedPages.set(name, count)
    if (!isLongTable(block)) return block
    const { table, pages } = withoutWholePages(block, nameOf(at), sample, format.bodySize * 10)
    count += pages
    return table
  })
  const found = layOut(shortened)
  return new Map(
    Array.from(found, ([name, page]) => [name, String(Number(page) + (skippedPages.get(name) ?? 0))]),
  )
}
