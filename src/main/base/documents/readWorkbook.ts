import { isUtf8 } from 'node:buffer'
import type { CellObject, DenseWorkSheet, ParsingOptions, WorkBook, WorkSheet } from '@e965/xlsx'
import { Calculation } from './calculation/Calculation'
import { cellsByRow } from './calculation/cellsByRow'
import { describeFormulas } from './formulaRanges'
import { markdownTable } from './markdownTable'
import type { DocumentView } from './readDocument'
import { unescapeXml } from './readXml'
import { type Comment, describeComment, withReviews } from './reviews'

/** Returns all sheets as Markdown tables, with the names of rows and columns, so that texts can refer to cells. */
export async function readWorkbook(bytes: Uint8Array, view?: DocumentView): Promise<string> {
  const { sheets, textOf } = await openWorkbook(bytes)
  if (view !== 'formulas') addMissingResults(sheets, textOf)
  const text = sheets.map((sheet) => sheetText(sheet, view)).join('\n\n')
  return view
    ? text
    : withReviews(
        text,
        sheets.flatMap(({ comments }) => comments.map(describeComment)),
      )
}

/** Limits the calculation to a few seconds. The remaining cells show their formulas. */
const maxReads = 2_000_000

/** Calculates the formulas that have no stored results, because scripts write workbooks without them. */
function addMissingResults(sheets: OpenSheet[], textOf: (cell: CellObject) => string): void {
  const hasNoResult = ({ text, value }: OpenCell) => !text && value === undefined
  if (!sheets.some(({ cells }) => cells.some(hasNoResult))) return
  const book = cellsByRow(sheets)
  const calculation = new Calculation(book, maxReads)
  for (const { name: sheet, cells } of sheets)
    for (const cell of cells.filter(hasNoResult)) {
      const { row, column, format } = cell
      const result = calculation.resultOf(book.get(sheet)![row - 1]![column - 1]!, { sheet, row, column })
      if (typeof result === 'object') cell.text = result.error
      else if (result !== undefined) cell.text = textOf({ t: 'n', v: result, z: format })
    }
}

export interface OpenSheet {
  name: string
  isHidden: boolean
  /** All cells that are not empty, row by row. */
  cells: OpenCell[]
  comments: Comment[]
}

export interface OpenCell {
  /** Counted from 1. */
  row: number
  column: number
  letters: string
  text: string
  /** The stored value; for a formula, its last result. */
  value?: string | number | boolean
  formula?: string
  /** The number format. */
  format?: string | number
}

interface Package {
  FileIndex: { content?: Uint8Array }[]
}

/** A function of the library that its types lack. */
interface PackageReader {
  parse_zip(file: Package, options: ParsingOptions): WorkBook
}

const reference = /&#(?:x([\da-f]{2,6})|(\d{3,7}));/gi

/**
 * Unpacks a workbook and replaces numeric references with the characters themselves. openpyxl writes such references,
 * and the library damages them beside other Chinese text, or if the character has a code above 0xFFFF.
 */
function unpack(bytes: Uint8Array, packages: { read(bytes: Uint8Array, options: object): Package }): Package {
  const file = packages.read(bytes, { type: 'buffer' })
  for (const part of file.FileIndex) {
    const content = Buffer.from(part.content ?? [])
    if (!content.includes('&#')) continue
    const xml = content.toString('latin1').replace(reference, (whole, hex?: string, decimal?: string) => {
      const code = hex ? Number.parseInt(hex, 16) : Number(decimal)
      const isText = code > 0x7f && code <= 0x10ffff
      return isText ? Buffer.from(String.fromCodePoint(code)).toString('latin1') : whole
    })
    part.content = Buffer.from(xml, 'latin1')
  }
  return file
}

/** Reads workbooks of all formats, including HTML pages and tab-separated texts that only have the file extension. */
export async function openWorkbook(
  bytes: Uint8Array,
): Promise<{ sheets: OpenSheet[]; textOf: (cell: CellObject) => string }> {
  const xlsx = await import('@e965/xlsx')
  const isFormer = Buffer.from(bytes.subarray(0, 2)).toString('latin1') !== 'PK'
  if (isFormer) xlsx.set_cptable(await import('@e965/xlsx/dist/cpexcel.full.mjs'))
  const options = { dense: true, cellNF: true, sheetStubs: true }
  const workbook = isFormer
    ? xlsx.read(bytes, { type: 'array', ...options })
    : (xlsx as unknown as PackageReader).parse_zip(unpack(bytes, xlsx.CFB), options)
  const { SSF, utils } = xlsx
  const date1904 = workbook.Workbook?.WBProps?.date1904
  const textOf = ({ v, t, z, w }: CellObject): string => {
    if (t === 'z' || v === undefined || v === null) return ''
    if (t === 'e') return w ?? ''
    if (typeof v !== 'number') return typeof v === 'boolean' ? String(v).toUpperCase() : String(v)
    const format = String(z ?? '')
    if (format && SSF.is_date(format)) return dateText(SSF.parse_date_code(v, { date1904 })) ?? w ?? String(v)
    return /%/.test(format) ? `${Number((v * 100).toFixed(2))}%` : String(Number(v.toPrecision(15)))
  }
  const sheets = workbook.SheetNames.map((name, index): OpenSheet => {
    const isHidden = Boolean(workbook.Workbook?.Sheets?.[index]?.Hidden)
    const sheet = workbook.Sheets[name]!
    const comments = commentsOf(sheet, (row, column) => `${name}!${utils.encode_col(column)}${row + 1}`)
    return { name, isHidden, cells: cellsOf(sheet, textOf, utils.encode_col), comments }
  })
  return { sheets, textOf }
}

function cellsOf(
  sheet: WorkSheet,
  textOf: (cell: CellObject) => string,
  lettersOf: (column: number) => string,
): OpenCell[] {
  const rows = (sheet as DenseWorkSheet)['!data'] ?? []
  const cells: OpenCell[] = []
  rows.forEach((row, rowIndex) =>
    row?.forEach((cell, columnIndex) => {
      if (!cell) return
      const text = textOf(cell)
      if (!text && !cell.f) return
      const isStored = cell.t === 'n' || cell.t === 's' || cell.t === 'b'
      cells.push({
        row: rowIndex + 1,
        column: columnIndex + 1,
        letters: lettersOf(columnIndex),
        text,
        ...(isStored && { value: cell.v as OpenCell['value'] }),
        ...(cell.f && { formula: cell.f, format: cell.z }),
      })
    }),
  )
  return cells
}

function commentsOf(sheet: WorkSheet, nameOf: (row: number, column: number) => string): Comment[] {
  const rows = (sheet as DenseWorkSheet)['!data'] ?? []
  return rows.flatMap((row, rowIndex) =>
    (row ?? []).flatMap((cell, column) =>
      (cell?.c ?? []).map(({ a = '', t = '', T: isThreaded }) => {
        const author = unescapeXml(decode(a))
        const text = isThreaded ? unescapeXml(decode(t)) : t.split('\0')[0]! // old workbooks have bytes after it
        const begin = text.startsWith(`${author}:`) ? author.length + 1 : 0 // Excel also writes the name into the text
        return { author, text: text.slice(begin), place: nameOf(rowIndex, column) }
      }),
    ),
  )
}

/** Decodes a text that the library has left as the bytes of the file: names of authors, and comments in threads. */
function decode(text: string): string {
  const bytes = Buffer.from(text, 'latin1')
  return /[^\0-\xff]/.test(text) || !isUtf8(bytes) ? text : bytes.toString()
}

type DateParts = Record<'y' | 'm' | 'd' | 'H' | 'M' | 'S', number>

/** Formats a date. A value that is only a time has no day. */
function dateText(date: DateParts | null | undefined): string | undefined {
  if (!date) return undefined
  const two = (value: number) => String(Math.floor(value)).padStart(2, '0')
  const day = `${date.y}-${two(date.m)}-${two(date.d)}`
  const time = [date.H, date.M, date.S].map(two).join(':')
  if (date.y <= 1900 && date.d === 0) return time
  return time === '00:00:00' ? day : `${day} ${time}`
}

/** Formats a sheet as a table. Leaves out empty columns, because a single cell far to the right would add thousands. */
function sheetText({ name, isHidden, cells }: OpenSheet, view?: DocumentView): string {
  const letters = new Map(cells.map((cell) => [cell.column, cell.letters]))
  const columns = [...letters.keys()].toSorted((a, b) => a - b)
  const rows = new Map<number, Map<number, string>>()
  for (const { row, column, text, formula } of cells) {
    if (!rows.has(row)) rows.set(row, new Map())
    rows.get(row)!.set(column, view === 'formulas' && formula ? `=${formula}` : text || `=${formula}`)
  }
  const title = `## ${name}（${rows.size} 行 × ${columns.length} 列${isHidden ? '，隐藏' : ''}）`
  if (rows.size === 0) return title
  const table = [...rows].map(([number, texts]) => [
    String(number),
    ...columns.map((column) => texts.get(column) ?? ''),
  ])
  const shown = markdownTable([['', ...columns.map((column) => letters.get(column)!)], ...table])
  const formulas = cells.flatMap(({ formula, ...cell }) => (formula && !view ? [{ ...cell, formula }] : []))
  const list = formulas.length > 0 ? `\n\n公式：${describeFormulas(formulas)}` : ''
  return `${title}\n\n${shown}${list}`
}
