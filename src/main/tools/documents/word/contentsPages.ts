import { readFile } from 'node:fs/promises'
import type { IXmlableObject, PageNumberEstimator } from 'docx'
import { estimatePageNumbersWith } from 'docx/layout'
import { textWidth } from '../textWidth'
import type { StandIn } from './standInFonts'
import { cellMargin } from './tableBlock'
import type { WordFormat } from './wordFormat'

/** A table of more rows is laid out by the tallest cells of each. */
const mostWholeRows = 50
/** A heading stays on one page with the text after it, or with the first rows of a table. */
const keptBlocks = 3
const keptRows = 20

/**
 * Finds the pages for the table of contents, so that it is complete before Word updates it. To lay out a
 * document takes far longer than to write it, so what can't move a heading is left out.
 */
export async function contentsPages(fonts: StandIn[], format: WordFormat): Promise<PageNumberEstimator> {
  const files = await Promise.all(fonts.map(async ({ name, file }) => ({ name, data: await readFile(file) })))
  const estimate = estimatePageNumbersWith({ guess: true, fonts: files })
  return (document, context) => {
    const blocks = whatMovesHeadings(childrenOf(document, 'w:body'), format)
    return estimate({ 'w:body': blocks }, context)
  }
}

function whatMovesHeadings(blocks: IXmlableObject[], format: WordFormat): IXmlableObject[] {
  const isHeading = (block: IXmlableObject) =>
    childrenOf(block, 'w:p').some((part) => 'w:bookmarkStart' in part)
  const end = blocks.findLastIndex(isHeading) + 1
  const section = blocks.filter((block) => 'w:sectPr' in block)
  const next = blocks.slice(end, end + keptBlocks).filter((block) => !section.includes(block))
  return [
    ...blocks.slice(0, end).map((block) => withTallestCells(block, format)),
    ...next.map(withFirstRows),
    ...section,
  ]
}

function withFirstRows(block: IXmlableObject): IXmlableObject {
  let rows = 0
  return changeTable(block, (part) => (!('w:tr' in part) || ++rows <= keptRows ? [part] : []))
}

function withTallestCells(block: IXmlableObject, format: WordFormat): IXmlableObject {
  const parts = childrenOf(block, 'w:tbl')
  if (parts.length <= mostWholeRows) return block
  const grid = parts.flatMap((part) => childrenOf(part, 'w:tblGrid'))
  const lineWidths = grid.map((column) => (widthOf(column) - 2 * cellMargin) / (format.bodySize * 10))
  return changeTable(block, (part) => ['w:tr' in part ? tallestCells(part, lineWidths) : part])
}

function tallestCells(row: IXmlableObject, lineWidths: number[]): IXmlableObject {
  const [properties = {}, ...cells] = childrenOf(row, 'w:tr')
  const lines = cells.map((cell, column) => {
    const [text, lineWidth = 1] = [textOf(cell), lineWidths[column]]
    return {
      least: countLines(text, 1.05 * lineWidth, 0.42),
      most: countLines(text, 0.95 * lineWidth, 0.6),
    }
  })
  const height = Math.max(...lines.map(({ least }) => least))
  const tallest = lines.findIndex(({ least }) => least === height)
  const kept = cells.map((cell, at) => (at === tallest || lines[at]!.most > height ? cell : emptyCell))
  const isKept = (cell: IXmlableObject) => cell !== emptyCell
  const [first, last] = [kept.findIndex(isKept), kept.findLastIndex(isKept)]
  const skipped = { 'w:gridBefore': { _attr: { 'w:val': first } } }
  return {
    'w:tr': [{ 'w:trPr': [...childrenOf(properties, 'w:trPr'), skipped] }, ...kept.slice(first, last + 1)],
  }
}

/** Keeps the others in their columns. */
const emptyCell = { 'w:tc': [{ 'w:p': [] }] }

/** How many lines a text takes, with letters of about this width. */
function countLines(text: string, lineWidth: number, letterWidth: number): number {
  let lines = /[^\0-\u2000]/.test(text) ? 0.5 : 0 // Chinese characters make a line higher
  for (const line of text.split('\n')) {
    lines++
    let used = 0
    for (const part of line.match(/[!-\u2000]+|[^]/g) ?? []) {
      const width = textWidth(part, letterWidth)
      if (used + width > lineWidth && part !== ' ') {
        lines += Math.max(1, Math.floor(width / lineWidth))
        used = 0
      }
      used += width % lineWidth
    }
  }
  return lines
}

function widthOf(column: IXmlableObject): number {
  const { _attr: attributes } = column['w:gridCol'] as { _attr: Record<string, number> }
  return attributes['w:w'] ?? 0
}

function changeTable(
  block: IXmlableObject,
  change: (part: IXmlableObject) => IXmlableObject[],
): IXmlableObject {
  return 'w:tbl' in block ? { 'w:tbl': childrenOf(block, 'w:tbl').flatMap(change) } : block
}

function childrenOf(element: IXmlableObject, name: string): IXmlableObject[] {
  const children: unknown = element[name]
  return Array.isArray(children) ? (children as IXmlableObject[]) : []
}

function textOf(element: unknown): string {
  if (typeof element === 'string') return element
  if (typeof element !== 'object' || element === null) return ''
  if ('w:br' in element) return '\n'
  return Object.entries(element)
    .map(([name, value]) => (name === '_attr' ? '' : textOf(value)))
    .join('')
}
