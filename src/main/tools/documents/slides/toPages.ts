import { columnShares } from '../columnShares'
import { leastWidth } from '../text/leastWidth'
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
  scale?: number
}

/** The usual sizes of text, in points. */
export const textSizes = { point: 15, paragraph: 14, table: 12 }
/** How much larger it gets on a slide that has room for it. */
const scales = [1.5, 1.35, 1.2, 1.1, 1]
const tableScales = scales.slice(1)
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
  /** Of its text and lines, beside the usual sizes. */
  scale: number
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
    const scale = part.layout === 'table' ? (part.table?.scale ?? 1) : scaleOf(part, textRoom(slide))
    const pointsHeight = heightOfPoints(part, scale)
    const paragraphsTop = pointsTop + (pointsHeight > 0 ? pointsHeight + 0.3 : 0)
    return { ...part, title, notes, scale, pointsTop, paragraphsTop }
  })
}

function scaleOf(slide: Slide, room: number): number {
  const heightAt = (scale: number) =>
    heightOfPoints(slide, scale) + sumOf(slide.paragraphs.map((text) => paragraphHeight(text, scale))) + 0.3
  return scales.find((scale) => heightAt(scale) <= room) ?? 1
}

function heightOfPoints({ points }: Slide, scale: number): number {
  return sumOf(points.map((point) => pointHeight(point, scale)))
}

function textRoom(slide: Slide): number {
  return slideHeight - textTop(slide) - footMargin
}

function splitText(slide: Slide): Slide[] {
  if (slide.layout !== 'content') return [slide]
  const room = textRoom(slide)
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
  for (const point of slide.points) place('points', point, pointHeight(point))
  for (const text of slide.paragraphs) place('paragraphs', text, paragraphHeight(text))
  return parts.length > 0 ? parts : [slide]
}

function pointHeight(point: string, scale = 1): number {
  return countLines(point, textBoxWidth - 0.6, textSizes.point * scale) * lineHeight * scale
}

/** With the blank line behind it. */
function paragraphHeight(text: string, scale = 1): number {
  return (countLines(text, textBoxWidth - 0.2, textSizes.paragraph * scale) + 1) * (24 / 72) * scale
}

/** One slide with as large a text as fits, or several with the usual one. */
function splitTable(slide: Slide, table: Table): Slide[] {
  for (const scale of tableScales) {
    const parts = layOutTable(slide, table, scale)
    if (parts?.length === 1) return parts
  }
  const parts = layOutTable(slide, table, 1)
  if (!parts)
    throw tooLong(slide, table.rows.map((row) => row.join(' ')).toSorted((a, b) => b.length - a.length)[0]!)
  return parts
}

/** Nothing when a row is higher than a slide. */
function layOutTable(slide: Slide, table: Table, scale: number): Slide[] | undefined {
  const { rows, hasHeader } = table
  const columnWidths = fittingWidths(table, scale)
  const rowHeight = (cells: string[]) => {
    const lines = cells.map((cell, column) =>
      countLines(cell, columnWidths[column]! - cellPadding, textSizes.table * scale),
    )
    return Math.max(0.4, Math.max(...lines) * 0.21 + 0.12) * scale
  }
  const header = hasHeader ? rows.slice(0, 1) : []
  const body = rows.slice(header.length).map((cells) => ({ cells, height: rowHeight(cells) }))
  const headerHeight = sumOf(header.map(rowHeight))
  const room = slideHeight - tableTop(slide) - footMargin - headerHeight
  if (body.some(({ height }) => height > room)) return undefined
  const parts = spread(body, room).map((part) => [...header, ...part.map(({ cells }) => cells)])
  return (parts.length > 0 ? parts : [rows]).map((part) => ({
    ...slide,
    table: { rows: part, hasHeader, columnWidths, scale },
  }))
}

/** In inches. */
function fittingWidths({ rows }: Table, scale: number): number[] {
  const inches = (characters: number) =>
    (characters * textSizes.table * scale) / pointsPerInch + cellPadding + 0.1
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
