import { columnShares } from '../columnShares'
import { minTextWidth } from '../text/minTextWidth'
import { textWidth } from '../text/textWidth'
import { countLines, pointsPerInch } from './textSize'

/** The dimensions of a slide, in inches. */
export const slideWidth = 13.33
const slideHeight = 7.5
export const tableWidth = slideWidth * 0.9
const bottomMargin = 0.5

export type Layout = 'title' | 'content' | 'section' | 'table'

export interface Table {
  /** The rows, all with the same number of cells. The header row comes first. */
  rows: string[][]
  hasHeader: boolean
  /** In inches. Set by the layout. */
  columnWidths?: number[]
  rowHeights?: number[]
  scale?: number
}

/**
 * Text sizes in points. Text is made as large as the slide allows. It is only split over several slides if it doesn't
 * fit at the smallest size.
 */
const maxTextSize = 32
const maxSingleTextSize = 44
const minTextSize = 18
const tableTextSize = 12
/** The factors by which a table's text can be enlarged to fill its slide. */
const tableScales = [2.2, 2, 1.8, 1.65, 1.5, 1.35, 1.2, 1.1]
const maxRowHeight = 1.1
const cellPadding = 0.2

export interface Slide {
  layout: Layout
  title: string
  subtitle: string
  points: string[]
  paragraphs: string[]
  table?: Table
  /** Shown beside the text, or alone if there is none. */
  picture?: SlidePicture
  notes?: string
}

export interface SlidePicture {
  /** The picture as a data URI. */
  data: string
  width: number
  height: number
}

/** A position and size, in inches. */
export interface Box {
  x: number
  y: number
  w: number
  h: number
}

/** A slide as it is written, which can be a part of a longer one. */
export interface Page extends Slide {
  /** The text size in points. */
  size: number
  /** The position of the text. */
  box: Box
}

const pictureGap = 0.4

/** Returns the area for the text below the title. A picture takes the right half of the slide. */
function contentBox({ title, picture }: Slide): Box {
  const y = title ? 1.4 : 0.5
  const w = picture ? (tableWidth - pictureGap) / 2 : tableWidth
  return { x: (slideWidth - tableWidth) / 2, y, w, h: slideHeight - y - bottomMargin }
}

/** Returns the position of a page's picture, keeping its aspect ratio. */
export function pictureBox(page: Page, { width, height }: SlidePicture): Box {
  const { x, y, w, h } = page.box
  const isAlone = page.points.length + page.paragraphs.length === 0
  const room = isAlone ? { x, w: tableWidth } : { x: x + w + pictureGap, w }
  const scale = Math.min(room.w / width, h / height)
  const size = { w: width * scale, h: height * scale }
  return { x: room.x + (room.w - size.w) / 2, y: y + (h - size.h) / 2, ...size }
}

/** Splits a slide into several pages if its text or table rows don't fit on one. */
export function toPages(slide: Slide): Page[] {
  const parts = slide.layout === 'table' && slide.table ? splitTable(slide, slide.table) : splitText(slide)
  const sizes = parts.map((part) => largestSize(part, contentBox(part)))
  return parts.map((part, index) => {
    const box = contentBox(part)
    const scale = part.table?.scale ?? 1
    return {
      ...part,
      title: index > 0 && slide.title ? `${slide.title}（续）` : slide.title,
      notes: index > 0 ? undefined : slide.notes,
      size: part.layout === 'table' ? tableTextSize * scale : Math.min(...sizes),
      box,
    }
  })
}

/** Returns the height of a text in inches, including the space after each of its paragraphs. */
function itemHeight(text: string, width: number, size: number): number {
  const paragraphs = text.split('\n').length
  return ((countLines(text, width - 0.6, size) * 1.25 + paragraphs * 0.6) * size) / pointsPerInch
}

const itemsOf = ({ points, paragraphs }: Slide) => [...points, ...paragraphs]

function largestSize(slide: Slide, { w, h }: Box): number {
  const fits = (size: number) => sumOf(itemsOf(slide).map((text) => itemHeight(text, w, size))) <= h
  let size = itemsOf(slide).length === 1 ? maxSingleTextSize : maxTextSize
  while (size > minTextSize && !fits(size)) size--
  return size
}

/** Distributes the text evenly over as few slides as possible. */
function splitText(slide: Slide): Slide[] {
  if (slide.layout !== 'content') return [slide]
  const { w, h } = contentBox(slide)
  const items = (['points', 'paragraphs'] as const).flatMap((kind) =>
    slide[kind].map((text) => ({ kind, text, height: itemHeight(text, w, minTextSize) })),
  )
  const tooHigh = items.find(({ height }) => height > h)
  if (tooHigh) throw tooLongError(slide, tooHigh.text)
  if (items.length === 0) return [slide]
  return distributeEvenly(items, h).map((part, index) => ({
    ...slide,
    picture: index === 0 ? slide.picture : undefined,
    points: part.flatMap(({ kind, text }) => (kind === 'points' ? [text] : [])),
    paragraphs: part.flatMap(({ kind, text }) => (kind === 'paragraphs' ? [text] : [])),
  }))
}

/** Distributes the rows over as few slides as possible, with the largest text size that this allows. */
function splitTable(slide: Slide, table: Table): Slide[] {
  const fewest = layOutTable(slide, table, 1)
  if (!fewest)
    throw tooLongError(
      slide,
      table.rows.map((row) => row.join(' ')).toSorted((a, b) => b.length - a.length)[0]!,
    )
  for (const scale of tableScales) {
    const parts = layOutTable(slide, table, scale)
    if (parts && parts.length <= fewest.length) return parts
  }
  return fewest
}

/** Distributes the rows over slides at a given scale. Returns undefined if a row doesn't fit on a slide. */
function layOutTable(slide: Slide, table: Table, scale: number): Slide[] | undefined {
  const { rows, hasHeader } = table
  const columnWidths = fittingWidths(table, scale)
  const rowHeight = (cells: string[]) => {
    const lines = cells.map((cell, column) =>
      countLines(cell, columnWidths[column]! - cellPadding, tableTextSize * scale),
    )
    return Math.max(0.4, Math.max(...lines) * 0.21 + 0.12) * scale
  }
  const header = hasHeader ? rows.slice(0, 1) : []
  const body = rows.slice(header.length).map((cells) => ({ cells, height: rowHeight(cells) }))
  const headerHeight = sumOf(header.map(rowHeight))
  const room = contentBox(slide).h - headerHeight
  if (body.some(({ height }) => height > room)) return undefined
  const parts = distributeEvenly(body, room).map((part) => [...header, ...part.map(({ cells }) => cells)])
  return (parts.length > 0 ? parts : [rows]).map((part) => {
    const heights = part.map(rowHeight)
    const spare = (room + headerHeight - sumOf(heights)) / heights.length
    const rowHeights = heights.map((height) => Math.max(height, Math.min(maxRowHeight, height + spare)))
    return { ...slide, table: { rows: part, hasHeader, columnWidths, rowHeights, scale } }
  })
}

/** Returns the column widths in inches. */
function fittingWidths({ rows }: Table, scale: number): number[] {
  const inches = (characters: number) =>
    (characters * tableTextSize * scale) / pointsPerInch + cellPadding + 0.1
  const widest = (column: number, measure: (line: string) => number) =>
    rows
      .flatMap((row) => row[column]!.split('\n'))
      .reduce((most, line) => Math.max(most, inches(measure(line))), 0)
  const columns = [...(rows[0] ?? []).keys()]
  const needs = columns.map((column) => widest(column, textWidth))
  const least = columns.map((column) => widest(column, minTextWidth))
  const fits = sumOf(least) <= tableWidth
  return columnShares(needs, tableWidth, fits ? least : undefined).map((share) => share * tableWidth)
}

/** Distributes rows evenly over as few slides as possible. */
function distributeEvenly<Row extends { height: number }>(rows: Row[], room: number): Row[][] {
  const total = rows.reduce((sum, { height }) => sum + height, 0)
  const highest = Math.max(...rows.map(({ height }) => height))
  const evenShare = total / fillPages(rows, room).length + highest
  return fillPages(rows, Math.min(room, evenShare))
}

function fillPages<Row extends { height: number }>(rows: Row[], room: number): Row[][] {
  const parts: Row[][] = []
  let left = 0
  for (const row of rows) {
    if (row.height > left) {
      parts.push([])
      left = room
    }
    parts.at(-1)!.push(row)
    left -= row.height
  }
  return parts
}

function sumOf(numbers: number[]): number {
  return numbers.reduce((sum, number) => sum + number, 0)
}

function tooLongError({ title }: Slide, text: string): Error {
  return new Error(
    `幻灯片「${title}」中有一段文字过长（${text.length} 字），一张放不下，请精简或拆成几段：${text.slice(0, 30)}…`,
  )
}
