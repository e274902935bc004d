import { columnShares } from '../columnShares'
import { leastWidth } from '../text/leastWidth'
import { textWidth } from '../text/textWidth'
import { countLines, pointsPerInch } from './textSize'

/** The measures of a slide, in inches. */
export const slideWidth = 13.33
const slideHeight = 7.5
export const tableWidth = slideWidth * 0.9
const footMargin = 0.5

export type Layout = 'title' | 'content' | 'section' | 'table'

export interface Table {
  /** All of one length; the header row comes first. */
  rows: string[][]
  hasHeader: boolean
  /** In inches, once it is laid out. */
  columnWidths?: number[]
  rowHeights?: number[]
  scale?: number
}

/** Of text in points: as large as a slide allows, and so small only before it goes on to a further one. */
const largestText = 32
const largestOnlyText = 44
const smallestText = 18
const tableText = 12
/** How much larger it gets on a slide that has room for it. */
const tableScales = [2.2, 2, 1.8, 1.65, 1.5, 1.35, 1.2, 1.1]
const highestRow = 1.1
const cellPadding = 0.2

export interface Slide {
  layout: Layout
  title: string
  subtitle: string
  points: string[]
  paragraphs: string[]
  table?: Table
  /** Stands beside the text, or alone. */
  picture?: SlidePicture
  notes?: string
}

export interface SlidePicture {
  /** A data URI. */
  data: string
  width: number
  height: number
}

/** In inches. */
export interface Box {
  x: number
  y: number
  w: number
  h: number
}

/** A slide, or a part of one that holds more than fits. */
export interface Page extends Slide {
  /** Of its text, in points. */
  size: number
  /** Where its text stands. */
  box: Box
  /** Where its table stands, as wide as the text. */
  rowHeights: number[]
}

const pictureGap = 0.4

/** The room below the title; a picture takes the right half of it. */
function contentBox({ title, picture }: Slide): Box {
  const y = title ? 1.4 : 0.5
  const w = picture ? (tableWidth - pictureGap) / 2 : tableWidth
  return { x: (slideWidth - tableWidth) / 2, y, w, h: slideHeight - y - footMargin }
}

/** The place of a page's picture, in its own proportions. */
export function pictureBox(page: Page, { width, height }: SlidePicture): Box {
  const { x, y, w, h } = page.box
  const isAlone = page.points.length + page.paragraphs.length === 0
  const room = isAlone ? { x, w: tableWidth } : { x: x + w + pictureGap, w }
  const scale = Math.min(room.w / width, h / height)
  const size = { w: width * scale, h: height * scale }
  return { x: room.x + (room.w - size.w) / 2, y: y + (h - size.h) / 2, ...size }
}

/** Goes on to further slides where one can't hold all of its text or rows. */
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
      size: part.layout === 'table' ? tableText * scale : Math.min(...sizes),
      box,
      rowHeights: part.table?.rowHeights ?? [],
    }
  })
}

/** How high a text of the slide is, with the gap behind it. */
export function itemHeight(text: string, width: number, size: number): number {
  return ((countLines(text, width - 0.6, size) * 1.25 + 0.6) * size) / pointsPerInch
}

const itemsOf = ({ points, paragraphs }: Slide) => [...points, ...paragraphs]

function largestSize(slide: Slide, { w, h }: Box): number {
  const fits = (size: number) => sumOf(itemsOf(slide).map((text) => itemHeight(text, w, size))) <= h
  let size = itemsOf(slide).length === 1 ? largestOnlyText : largestText
  while (size > smallestText && !fits(size)) size--
  return size
}

/** Fills as few slides as possible, each about as full as the others. */
function splitText(slide: Slide): Slide[] {
  if (slide.layout !== 'content') return [slide]
  const { w, h } = contentBox(slide)
  const items = (['points', 'paragraphs'] as const).flatMap((kind) =>
    slide[kind].map((text) => ({ kind, text, height: itemHeight(text, w, smallestText) })),
  )
  const tooHigh = items.find(({ height }) => height > h)
  if (tooHigh) throw tooLong(slide, tooHigh.text)
  if (items.length === 0) return [slide]
  return spread(items, h).map((part, index) => ({
    ...slide,
    picture: index === 0 ? slide.picture : undefined,
    points: part.flatMap(({ kind, text }) => (kind === 'points' ? [text] : [])),
    paragraphs: part.flatMap(({ kind, text }) => (kind === 'paragraphs' ? [text] : [])),
  }))
}

/** As few slides as possible, with as large a text as they allow. */
function splitTable(slide: Slide, table: Table): Slide[] {
  const fewest = layOutTable(slide, table, 1)
  if (!fewest)
    throw tooLong(slide, table.rows.map((row) => row.join(' ')).toSorted((a, b) => b.length - a.length)[0]!)
  for (const scale of tableScales) {
    const parts = layOutTable(slide, table, scale)
    if (parts && parts.length <= fewest.length) return parts
  }
  return fewest
}

/** Nothing when a row is higher than a slide. */
function layOutTable(slide: Slide, table: Table, scale: number): Slide[] | undefined {
  const { rows, hasHeader } = table
  const columnWidths = fittingWidths(table, scale)
  const rowHeight = (cells: string[]) => {
    const lines = cells.map((cell, column) =>
      countLines(cell, columnWidths[column]! - cellPadding, tableText * scale),
    )
    return Math.max(0.4, Math.max(...lines) * 0.21 + 0.12) * scale
  }
  const header = hasHeader ? rows.slice(0, 1) : []
  const body = rows.slice(header.length).map((cells) => ({ cells, height: rowHeight(cells) }))
  const headerHeight = sumOf(header.map(rowHeight))
  const room = contentBox(slide).h - headerHeight
  if (body.some(({ height }) => height > room)) return undefined
  const parts = spread(body, room).map((part) => [...header, ...part.map(({ cells }) => cells)])
  return (parts.length > 0 ? parts : [rows]).map((part) => {
    const heights = part.map(rowHeight)
    const spare = (room + headerHeight - sumOf(heights)) / heights.length
    const rowHeights = heights.map((height) => Math.max(height, Math.min(highestRow, height + spare)))
    return { ...slide, table: { rows: part, hasHeader, columnWidths, rowHeights, scale } }
  })
}

/** In inches. */
function fittingWidths({ rows }: Table, scale: number): number[] {
  const inches = (characters: number) => (characters * tableText * scale) / pointsPerInch + cellPadding + 0.1
  const widest = (column: number, measure: (line: string) => number) =>
    rows
      .flatMap((row) => row[column]!.split('\n'))
      .reduce((most, line) => Math.max(most, inches(measure(line))), 0)
  const columns = [...(rows[0] ?? []).keys()]
  const needs = columns.map((column) => widest(column, textWidth))
  const least = columns.map((column) => widest(column, leastWidth))
  const fits = sumOf(least) <= tableWidth
  return columnShares(needs, tableWidth, fits ? least : undefined).map((share) => share * tableWidth)
}

/** Fills as few slides as possible, each about as full as the others. */
function spread<Row extends { height: number }>(rows: Row[], room: number): Row[][] {
  const total = rows.reduce((sum, { height }) => sum + height, 0)
  const highest = Math.max(...rows.map(({ height }) => height))
  const evenShare = total / fill(rows, room).length + highest
  return fill(rows, Math.min(room, evenShare))
}

function fill<Row extends { height: number }>(rows: Row[], room: number): Row[][] {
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

function tooLong({ title }: Slide, text: string): Error {
  return new Error(
    `幻灯片「${title}」中有一段文字过长（${text.length} 字），一张放不下，请精简或拆成几段：${text.slice(0, 30)}…`,
  )
}
