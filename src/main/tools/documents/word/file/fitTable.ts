import { columnShares } from '../../columnShares'
import type { InlineRun } from '../../text/textMarks'
import { minTitleWidth, minTextWidth } from '../../text/minTextWidth'
import { textWidth } from '../../text/textWidth'
import type { TableBlock } from '../structure/toBlocks'
import { pageTextWidth, type WordFormat } from '../wordFormat'

/** Returns the margin left and right of a cell's text, in twentieths of a point. */
export const cellMargin = (size: number) => (size > 18 ? 110 : 60)

/** The columns of a table that fit on one page. */
export interface TablePart {
  /** The indexes of the table's columns in this part. */
  columns: number[]
  /** The column widths in twentieths of a point. */
  widths: number[]
}

export interface TableFit {
  /** The text size in half-points. */
  size: number
  isLandscape: boolean
  parts: TablePart[]
}

/**
 * The smallest text sizes in half-points. A table that is too wide first gets smaller text, then a landscape page,
 * and is finally split.
 */
const minTextSizes = { portrait: 16, landscape: 15 }

export function fitTable(table: TableBlock, format: WordFormat): TableFit {
  const columns = Array.from({ length: table.columns }, (_, column) => column)
  if (isNameValueList(table))
    return { size: format.bodySize, isLandscape: false, parts: [nameValueColumns(table, format)] }
  const least = columns.map((column) => widestIn(table, column, minTextWidth, minTitleWidth))
  const needs = columns.map((column) => widestIn(table, column, textWidth))
  for (const isLandscape of [false, true]) {
    const width = pageTextWidth(format, isLandscape)
    for (const size of sizesFrom(
      format.bodySize,
      isLandscape ? minTextSizes.landscape : minTextSizes.portrait,
    )) {
      const part = fitColumns(columns, { least, needs, size, width })
      if (part) return { size, isLandscape, parts: [part] }
    }
  }
  const size = Math.min(format.bodySize, 18)
  const width = pageTextWidth(format, true)
  return { size, isLandscape: true, parts: splitColumns(columns, { least, needs, size, width }) }
}

interface Measures {
  /** The minimum width of each column in characters. `needs` is the width without any line breaks. */
  least: number[]
  needs: number[]
  size: number
  width: number
}

function fitColumns(columns: number[], { least, needs, size, width }: Measures): TablePart | undefined {
  const character = size * 10
  const padding = (2 * cellMargin(size)) / character + 0.4
  const room = width / character
  const leastHere = columns.map((column) => least[column]! + padding)
  if (leastHere.reduce((sum, column) => sum + column, 0) > room) return undefined
  const shares = columnShares(
    columns.map((column) => needs[column]! + padding),
    room,
    leastHere,
  )
  return { columns, widths: shares.map((share) => Math.floor(width * share)) }
}

/**
 * Distributes the columns evenly over several tables. Each begins with the first column, which identifies the rows.
 */
function splitColumns([first = 0, ...columns]: number[], measures: Measures): TablePart[] {
  for (let count = 2; count < columns.length; count++) {
    const size = Math.ceil(columns.length / count)
    const parts = Array.from({ length: Math.ceil(columns.length / size) }, (_, part) =>
      fitColumns([first, ...columns.slice(part * size, (part + 1) * size)], measures),
    )
    if (parts.every((part) => part !== undefined)) return parts
  }
  return columns.map(
    (column) => fitColumns([first, column], measures) ?? evenly([first, column], measures.width),
  )
}

/** Whether a table lists names and values in two columns without a header. */
function isNameValueList({ columns, header, rows }: TableBlock): boolean {
  return columns === 2 && header.length === 0 && rows.every(([name = []]) => textWidth(textOf(name)) <= 8)
}

function nameValueColumns(table: TableBlock, format: WordFormat): TablePart {
  const width = pageTextWidth(format)
  const names = Math.ceil(
    (widestIn(table, 0, textWidth) + 2) * format.bodySize * 10 + 2 * cellMargin(format.bodySize),
  )
  return { columns: [0, 1], widths: [names, width - names] }
}

function evenly(columns: number[], width: number): TablePart {
  return { columns, widths: columns.map(() => Math.floor(width / columns.length)) }
}

function sizesFrom(largest: number, least: number): number[] {
  const sizes = [largest, 21, 18, 16, 15].filter((size) => size <= largest && size >= least)
  return sizes.length > 0 ? [...new Set(sizes)] : [largest]
}

type Measure = (text: string) => number

/** The width of bold text relative to regular text. */
const boldWidthFactor = 1.08

function widestIn(table: TableBlock, column: number, measure: Measure, measureTitle = measure): number {
  const widthOf = (runs: InlineRun[] = [], widthOfLine: Measure) =>
    (runs.some((run) => run.bold) ? boldWidthFactor : 1) *
    textOf(runs)
      .split('\n')
      .reduce((most, line) => Math.max(most, widthOfLine(line)), 0)
  const title = boldWidthFactor * widthOf(table.header[column], measureTitle)
  return table.rows.reduce((most, row) => Math.max(most, widthOf(row[column], measure)), title)
}

function textOf(runs: InlineRun[]): string {
  return runs.map((run) => run.text).join('')
}
