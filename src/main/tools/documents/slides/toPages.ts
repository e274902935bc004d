import { columnShares } from '../columnShares'
import { textWidth } from '../text/textWidth'
import { countLines, pointsPerInch } from './textSize'

/** The measures of a slide, in inches. */
export const slideWidth = 13.33
const slideHeight = 7.5
export const textBoxWidth = slideWidth * 0.82
export const tableWidth = slideWidth * 0.9
const lineHeight = 0.5
const footMargin = 0.5

export type Layout = 'title' | 'content' | 'section' | 'table'

export interface Table {
  /** All of one length; the header row comes first. */
  rows: string[][]
  hasHeader: boolean
  /** In inches, once it is laid out. */
  columnWidths?: number[]
}

export const tableTextSize = 12
const cellPadding = 0.2

export interface Slide {
  layout: Layout
  title: string
  subtitle: string
  points: string[]
  paragraphs: string[]
  table?: Table
  notes?: string
}

/** A slide, or a part of one that holds more than fits. */
export interface Page extends Slide {
  pointsTop: number
  paragraphsTop: number
}

/** Where the text begins. */
const textTop = ({ title }: Slide) => (title ? 1.3 : 0.4)
export const tableTop = ({ title }: Slide) => (title ? 1.2 : 0.5)

/** Goes on to further slides where one can't hold all of its text or rows. */
export function toPages(slide: Slide): Page[] {
  const parts = slide.layout === 'table' && slide.table ? splitTable(slide, slide.table) : splitText(slide)
  return parts.map((part, index) => {
    const title = index > 0 && slide.title ? `${slide.title}（续）` : slide.title
    const notes = index > 0 ? undefined : slide.notes
    const pointsTop = textTop(slide)
    const pointLines = part.points.reduce((lines, point) => lines + pointHeight(point), 0)
    const paragraphsTop = pointsTop + (pointLines > 0 ? lineHeight * pointLines + 0.3 : 0)
    return { ...part, title, notes, pointsTop, paragraphsTop }
  })
}

function splitText(slide: Slide): Slide[] {
  if (slide.layout !== 'content') return [slide]
  const room = slideHeight - textTop(slide) - footMargin
  const parts: Slide[] = []
  let left = 0
  const place = (kind: 'points' | 'paragraphs', text: string, height: number) => {
    if (height > room) throw tooLong(slide, text)
    const isFirstAfterPoints = kind === 'paragraphs' && parts.at(-1)?.paragraphs.length === 0
    const needed = height + (isFirstAfterPoints && left < room ? 0.3 : 0)
    if (parts.length === 0 || (needed > left && left < room)) {
      parts.push({ ...slide, points: [], paragraphs: [] })
      left = room
    }
    parts.at(-1)![kind].push(text)
    left -= needed
  }
  for (const point of slide.points) place('points', point, pointHeight(point) * lineHeight)
  for (const text of slide.paragraphs) place('paragraphs', text, paragraphHeight(text))
  return parts.length > 0 ? parts : [slide]
}

function pointHeight(point: string): number {
  return countLines(point, textBoxWidth - 0.6, 15)
}

/** With the blank line behind it. */
function paragraphHeight(text: string): number {
  return (countLines(text, textBoxWidth - 0.2, 14) + 1) * (24 / 72)
}

function fittingWidths({ rows }: Table): number[] {
  const lineWidth = (line: string) => (textWidth(line) * tableTextSize) / pointsPerInch + cellPadding + 0.1
  const needs = (rows[0] ?? []).map((_, column) =>
    Math.max(...rows.flatMap((row) => row[column]!.split('\n').map(lineWidth))),
  )
  return columnShares(needs, tableWidth).map((share) => share * tableWidth)
}

function splitTable(slide: Slide, table: Table): Slide[] {
  const { rows, hasHeader } = table
  const columnWidths = fittingWidths(table)
  const rowHeight = (cells: string[]) => {
    const lines = cells.map((cell, column) =>
      countLines(cell, columnWidths[column]! - cellPadding, tableTextSize),
    )
    return Math.max(0.4, Math.max(...lines) * 0.21 + 0.12)
  }
  const header = hasHeader ? rows.slice(0, 1) : []
  const body = rows.slice(header.length).map((cells) => ({ cells, height: rowHeight(cells) }))
  const headerHeight = header.reduce((sum, cells) => sum + rowHeight(cells), 0)
  const room = slideHeight - tableTop(slide) - footMargin - headerHeight
  const tooHigh = body.find(({ height }) => height > room)
  if (tooHigh) throw tooLong(slide, tooHigh.cells.join(' '))
  const parts = spread(body, room).map((part) => [...header, ...part.map(({ cells }) => cells)])
  return (parts.length > 0 ? parts : [rows]).map((part) => ({
    ...slide,
    table: { rows: part, hasHeader, columnWidths },
  }))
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

function tooLong({ title }: Slide, text: string): Error {
  return new Error(
    `幻灯片「${title}」中有一段文字过长（${text.length} 字），一张放不下，请精简或拆成几段：${text.slice(0, 30)}…`,
  )
}
