import type JSZip from 'jszip'
import { readXml, type Span } from '../../../base/documents/readXml'
import { describeFormulas } from '../../../base/documents/formulaRanges'
import { type OpenCell, openWorkbook } from '../../../base/documents/readWorkbook'
import { sheetParts } from '../../../base/documents/sheetParts'
import {
  colNumToLetter,
  isOneCell,
  overlaps,
  parseRange,
  type CellRange,
} from '../../../base/documents/address'
import { newFormulas } from './newFormulas'
import { updateTables } from './updateTables'
import type { Result } from '../../../base/documents/calculation/Calculation'
import { recalculate } from './recalculate'
import { cellsOf, isTableRow } from './markdownLines'
import type { TextReplacement } from './replaceShownText'
import { escapeXml, XmlEdits } from './XmlEdits'

/**
 * Writes cells of a workbook and leaves the rest unchanged. `oldString` holds the address of the cells.
 * @returns the number of written cells, and a note for the model if there were formulas in them
 */
export async function replaceCells(
  file: JSZip,
  { oldString, newString }: TextReplacement,
): Promise<{ replaced: number; note?: string }> {
  const read = async (name: string) => (await file.file(name)?.async('string')) ?? ''
  const book = await read('xl/workbook.xml')
  const sheets = await sheetParts(read)
  const open = async () => (await openWorkbook(await file.generateAsync({ type: 'uint8array' }))).sheets
  const [, quoted, plain, area = ''] =
    /^(?:(?:'((?:[^']|'')+)'|([^!]+))!)?([^!]+)$/.exec(oldString.trim()) ?? []
  const range = parseRange(area)
  if (!range) throw new Error(notAnAddress(oldString, await open()))
  const wanted = quoted?.replaceAll("''", "'") ?? plain ?? (sheets.length === 1 ? sheets[0]!.name : undefined)
  const sheet = sheets.find(({ name }) => name.toLowerCase() === wanted?.toLowerCase())
  if (!sheet)
    throw new Error(
      `没有写入：请写出工作表名，如 ${sheets[0]?.name}!${area}。文件里有：${sheets.map(({ name }) => name).join('、')}`,
    )

  const values = valuesFor(range, newString)
  const source = await read(sheet.part)
  const formats = readFormats(await read('xl/styles.xml'))
  const changed = new ChangedSheet(source, formats, await newFormulas(file, sheets))
  changed.requireWritable(range)
  const isShared = source.includes('t="shared"')
  const cells =
    isShared || changed.hasFormulaIn(range)
      ? ((await open()).find(({ name }) => name === sheet.name)?.cells ?? [])
      : []
  if (isShared) changed.unshareFormulas(range, cells)
  values.forEach((row, down) =>
    row.forEach((value, right) => changed.write(range.top + down, range.left + right, value)),
  )
  file.file(sheet.part, changed.finish())
  await updateTables(file, sheet.part, { range, values })
  if (changed.hasOtherFormulas) await dropCalculationOrder(file, read)

  const results = recalculate(await open(), { sheet: sheet.name, range })
  for (const { name, part } of sheets) {
    const fresh = results.get(name)
    if (fresh) file.file(part, withResults(await read(part), fresh))
  }
  if (results.size > 0 || changed.hasOtherFormulas) file.file('xl/workbook.xml', calculatingOnLoad(book))
  await refreshPivots(file, sheet.name, range)
  return { replaced: values.flat().length, note: lostFormulas(cells, { range, values }) }
}

/** Names the formulas that values have replaced. */
function lostFormulas(
  cells: readonly OpenCell[],
  { range, values }: { range: CellRange; values: string[][] },
): string | undefined {
  const lost = cells.flatMap(({ row, column, formula }) => {
    const value = values[row - range.top]?.[column - range.left]
    return formula && value !== undefined && !/^=./.test(value) ? [{ row, column, formula }] : []
  })
  return lost.length > 0
    ? `这里原来是公式：${describeFormulas(lost)}。现在是固定的值，不再随别的单元格变化；如果不该断开，请写回公式，改它引用的单元格`
    : undefined
}

function notAnAddress(text: string, sheets: Awaited<ReturnType<typeof openWorkbook>>['sheets']): string {
  const wanted = text.trim()
  const found = sheets.flatMap(({ name, cells }) =>
    cells
      .filter((cell) => wanted && cell.text.includes(wanted))
      .map(({ letters, row }) => `${name}!${letters}${row}`),
  )
  const places = found.length > 0 ? `\n“${wanted.slice(0, 50)}” 在 ${found.slice(0, 5).join('、')}` : ''
  return `没有写入：Excel 文件按地址修改，oldString 写单元格或区域（如 ${sheets[0]?.name ?? '预算'}!C2 或 ${sheets[0]?.name ?? '预算'}!C2:D3），newString 写新的值或以 = 开头的公式；一个区域里，行用换行、列用制表符分开。${places}`
}

/** Returns the new values as rows of cells. */
function valuesFor(range: CellRange, text: string): string[][] {
  if (isOneCell(range)) return [[text.trim()]]
  const [height, width] = [range.bottom - range.top + 1, range.right - range.left + 1]
  if (!text.trim() && height * width <= 100_000)
    return Array.from({ length: height }, () => new Array<string>(width).fill(''))
  const rows = text
    .replace(/\r?\n$/, '')
    .split(/\r?\n/)
    .map((row) => (isTableRow(row) ? cellsOf(row) : row.split('\t').map((cell) => cell.trim())))
  if (rows.length !== height || rows.some(({ length }) => length !== width))
    throw new Error(
      `没有写入：区域有 ${height} 行 ${width} 列，newString 里有 ${rows.length} 行 ${rows[0]?.length} 列（行用换行、列用制表符分开）`,
    )
  return rows
}

interface NumberFormat {
  kind: 'text' | 'date' | 'percent' | 'number'
  /** The currency signs in the format, if any. */
  currencies: string
}

/** Built-in formats that show the currency of the computer's region. */
const regionalMoney = new Set([5, 6, 7, 8, 42, 44])

/** Returns the number format of each cell style. */
function readFormats(styles: string): NumberFormat[] {
  const codes = new Map<number, string>()
  const formats: NumberFormat[] = []
  let isCellStyle = false
  for (const piece of readXml(styles)) {
    if (piece.kind === 'text') continue
    const name = piece.name.replace(/^\w+:/, '')
    if (name === 'cellXfs') isCellStyle = piece.kind === 'open'
    if (piece.kind === 'close') continue
    if (name === 'numFmt') codes.set(Number(piece.attribute('numFmtId')), piece.attribute('formatCode') ?? '')
    if (name !== 'xf' || !isCellStyle) continue
    const id = Number(piece.attribute('numFmtId') ?? 0)
    const code = codes.get(id)?.replace(/\[\$([^\]-]*)[^\]]*\]/g, '$1') ?? (regionalMoney.has(id) ? '¥$' : '')
    const currencies = code.replaceAll('￥', '¥').match(/[¥$€£元]/g) ?? []
    formats.push({ kind: kindOf(id, codes), currencies: currencies.join('').replace('元', '¥') })
  }
  return formats
}

function kindOf(id: number, codes: Map<number, string>): NumberFormat['kind'] {
  const code = codes.get(id)?.replace(/"[^"]*"|\\.|\[[^\]]*\]/g, '') ?? ''
  if (id === 49 || code === '@') return 'text'
  if (id === 9 || id === 10 || code.includes('%')) return 'percent'
  const isDate = (id >= 14 && id <= 22) || (id >= 27 && id <= 36) || (id >= 50 && id <= 58)
  return isDate || /[ymd]/i.test(code) ? 'date' : 'number'
}

interface FoundCell extends Span {
  column: number
  style?: string
  isNumber: boolean
  xml: string
}

interface FoundRow extends Span {
  number: number
  /** The position after the row's last cell; undefined if the row is an empty element. */
  contentEnd?: number
  cells: FoundCell[]
}

class ChangedSheet {
  hasOtherFormulas = false
  private readonly edits: XmlEdits
  private readonly rows: FoundRow[] = []
  private readonly merged: CellRange[] = []
  private readonly arrays: CellRange[] = []
  private readonly added = new Map<number, { column: number; xml: string }[]>()
  /** The namespace prefix that some programs put before all element names. */
  private readonly prefix: string
  private dataEnd = 0

  constructor(
    private readonly source: string,
    private readonly formats: readonly NumberFormat[],
    private readonly readFormula: Awaited<ReturnType<typeof newFormulas>>,
  ) {
    this.edits = new XmlEdits(source)
    this.prefix = /<(\w+:)?worksheet\b/.exec(source)?.[1] ?? ''
    this.findCells()
  }

  private findCells(): void {
    for (const piece of readXml(this.source)) {
      if (piece.kind === 'text') continue
      const { name, attribute, start, end } = piece
      const isOpen = piece.kind === 'open'
      const row = this.rows.at(-1)
      const cell = row?.cells.at(-1)
      if (name === `${this.prefix}row`) {
        if (isOpen) {
          const number = Number(attribute('r')) || (row?.number ?? 0) + 1
          this.rows.push({ number, start, end, cells: [] })
        } else if (row) {
          if (start !== row.start) row.contentEnd = start
          row.end = end
        }
      } else if (name === `${this.prefix}c` && row) {
        if (isOpen) {
          const column = parseRange(attribute('r') ?? '')?.left ?? (cell?.column ?? 0) + 1
          const style = attribute('s')
          const isNumber = (attribute('t') ?? 'n') === 'n'
          row.cells.push({ column, start, end, isNumber, xml: '', ...(style && { style }) })
        } else if (cell) {
          cell.end = end
          cell.xml = this.source.slice(cell.start, end)
        }
      } else if (name === `${this.prefix}sheetData` && !isOpen) this.dataEnd = start
      else if (isOpen && name === `${this.prefix}mergeCell`) this.addRange(this.merged, attribute('ref'))
      else if (isOpen && name === `${this.prefix}f` && /^(?:array|dataTable)$/.test(attribute('t') ?? ''))
        this.addRange(this.arrays, attribute('ref'))
    }
  }

  private addRange(ranges: CellRange[], ref = ''): void {
    const range = parseRange(ref)
    if (range) ranges.push(range)
  }

  /** Throws if the range includes part of a merged cell or array formula, which Excel can't change separately. */
  requireWritable(range: CellRange): void {
    const nameOf = ({ left, top }: CellRange) => `${colNumToLetter(left)}${top}`
    const merged = this.merged.find(
      (area) =>
        overlaps(area, range) &&
        !(
          area.left >= range.left &&
          area.top >= range.top &&
          area.left <= range.right &&
          area.top <= range.bottom
        ),
    )
    if (merged) throw new Error(`没有写入：这里是合并的单元格，请改它的第一格 ${nameOf(merged)}`)
    const array = this.arrays.find((area) => overlaps(area, range) && !isOneCell(area))
    if (array) throw new Error(`没有写入：这里是从 ${nameOf(array)} 开始的数组公式的一部分，不能只改其中一格`)
  }

  hasFormulaIn({ left, right, top, bottom }: CellRange): boolean {
    return this.rows.some(
      ({ number, cells }) =>
        number >= top &&
        number <= bottom &&
        cells.some(({ column, xml }) => column >= left && column <= right && /<(?:\w+:)?f\b/.test(xml)),
    )
  }

  /** Gives every cell that uses a shared formula its own copy if the cell that defines the formula is overwritten. */
  unshareFormulas(
    range: CellRange,
    formulas: readonly { row: number; column: number; formula?: string }[],
  ): void {
    const isInside = ({ column }: FoundCell, row: number) =>
      column >= range.left && column <= range.right && row >= range.top && row <= range.bottom
    const shared = /<(?:\w+:)?f\b[^>]*\bt="shared"[^>]*\bsi="(\d+)"[^>]*?(?:\/>|>([^<]*)<\/(?:\w+:)?f>)/
    const groupOf = ({ xml }: FoundCell) =>
      shared.exec(xml.replace(/(<(?:\w+:)?f\b[^>]*?)( si="\d+")([^>]*? t="shared")/, '$1$3$2'))
    const all = this.rows.flatMap((row) => row.cells.map((cell) => ({ cell, row: row.number })))
    const lost = new Set(
      all
        .filter(({ cell, row }) => isInside(cell, row) && groupOf(cell)?.[2])
        .map(({ cell }) => groupOf(cell)![1]),
    )
    if (lost.size === 0) return
    const known = new Map(formulas.map(({ row, column, formula }) => [`${row} ${column}`, formula]))
    for (const { cell, row } of all) {
      const group = groupOf(cell)?.[1]
      const formula = known.get(`${row} ${cell.column}`)
      if (!group || !lost.has(group) || isInside(cell, row) || formula === undefined) continue
      const own = `<${this.prefix}f>${escapeXml(formula)}</${this.prefix}f>`
      this.edits.replace(
        cell,
        cell.xml.replace(/<(?:\w+:)?f\b(?:[^>]*\/>|[^>]*>[^<]*<\/(?:\w+:)?f>)/, () => own),
      )
    }
  }

  write(row: number, column: number, text: string): void {
    const found = this.rows.find(({ number }) => number === row)
    const cell = found?.cells.find((cell) => cell.column === column)
    const style = cell?.style ?? this.styleAbove(row, column)
    const { currencies = '' } = this.formats[Number(style ?? 0)] ?? {}
    const isAmount = currencies || (cell?.isNumber && /<(?:\w+:)?v>/.test(cell.xml))
    const value = isAmount ? withoutCurrency(text, currencies || '¥') : text
    const xml = this.cellXml(`${colNumToLetter(column)}${row}`, value, style)
    if (/<(?:\w+:)?f\b/.test(cell?.xml ?? '') || value.startsWith('=')) this.hasOtherFormulas = true
    if (cell) this.edits.replace(cell, xml)
    else if (value) this.added.set(row, [...(this.added.get(row) ?? []), { column, xml }])
  }

  /** Returns the style of the cell above, for a new cell at the end of a column. */
  private styleAbove(row: number, column: number): string | undefined {
    const above = this.rows.findLast(({ number }) => number < row && number >= row - 2)
    return above?.cells.find((cell) => cell.column === column)?.style
  }

  private cellXml(address: string, value: string, style?: string): string {
    const p = this.prefix
    const open = `<${p}c r="${address}"${style ? ` s="${style}"` : ''}`
    if (!value) return `${open}/>`
    if (/^=./.test(value)) {
      const { text, isArray } = this.readFormula(value)
      return `${open}><${p}f${isArray ? ` t="array" ref="${address}"` : ''}>${escapeXml(text)}</${p}f></${p}c>`
    }
    const number = numberFrom(value, this.formats[Number(style ?? 0)]?.kind ?? 'number')
    if (number !== undefined) return `${open}><${p}v>${number}</${p}v></${p}c>`
    const text = `<${p}t xml:space="preserve">${escapeXml(value)}</${p}t>`
    return `${open} t="inlineStr"><${p}is>${text}</${p}is></${p}c>`
  }

  finish(): string {
    const p = this.prefix
    for (const [number, cells] of [...this.added].toSorted(([a], [b]) => a - b)) {
      const xml = cells.toSorted((a, b) => a.column - b.column)
      const row = this.rows.find((row) => row.number === number)
      if (row?.contentEnd !== undefined) {
        for (const cell of xml) {
          const next = row.cells.find(({ column }) => column > cell.column)
          this.edits.insert(next?.start ?? row.contentEnd, cell.xml)
        }
        continue
      }
      const content = xml.map((cell) => cell.xml).join('')
      const next = this.rows.find((row) => row.number > number)
      if (row) {
        const open = this.source.slice(row.start, row.end).replace(/\s*\/>$/, '>')
        this.edits.replace(row, `${open}${content}</${p}row>`)
      } else this.edits.insert(next?.start ?? this.dataEnd, `<${p}row r="${number}">${content}</${p}row>`)
    }
    return this.edits.apply()
  }
}

/**
 * Removes the currency sign from an amount such as "¥1,349.50", so that the cell holds a number; its format shows the
 * currency.
 */
function withoutCurrency(text: string, currencies: string): string {
  const [, sign = '', mark = '', amount = '', unit = ''] =
    /^([-+]?)\s*([¥￥$€£]?)\s*([\d,.]+)\s*(元?)$/.exec(text) ?? []
  const currency = mark.replace('￥', '¥') || (unit && '¥')
  return currency && currencies.includes(currency) ? sign + amount : text
}

const day = 86_400_000

/**
 * Parses a text as a number, date or percentage, depending on the cell's format. Returns undefined if it stays a
 * text.
 */
function numberFrom(value: string, kind: NumberFormat['kind']): number | undefined {
  if (kind === 'text') return undefined
  const [, y, m, d, H = 0, M = 0, S = 0] =
    /^(\d{4})[-/.年](\d{1,2})[-/.月](\d{1,2})日?(?:[ T](\d{1,2}):(\d{2})(?::(\d{2}))?)?$/.exec(value) ?? []
  if (y && kind === 'date')
    return (
      (Date.UTC(Number(y), Number(m) - 1, Number(d), Number(H), Number(M), Number(S)) -
        Date.UTC(1899, 11, 30)) /
      day
    )
  const [, amount, percent] =
    /^([-+]?(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?(?:e[-+]?\d+)?)(%?)$/i.exec(value) ?? []
  // Numbers with a leading 0 or more than 15 digits are identifiers, which Excel would change.
  if (!amount || /^0\d/.test(amount) || amount.replace(/\D/g, '').length > 15) return undefined
  const number = Number(amount.replaceAll(',', ''))
  if (!percent) return number
  return kind === 'percent' ? Number((number / 100).toPrecision(15)) : undefined
}

/** Stores new results of formulas. Where a result is undefined, Excel calculates it when the file is opened. */
function withResults(source: string, results: ReadonlyMap<string, Result>): string {
  const cell = /<((?:\w+:)?c)\b([^>]*[^/>])>([^]*?)<\/\1>/g
  return source.replace(cell, (whole, name: string, attributes: string, content: string) => {
    const address = /\br="([^"]*)"/.exec(attributes)?.[1] ?? ''
    const formula = /<(?:\w+:)?f\b(?:[^>]*\/>|[^>]*>[^<]*<\/(?:\w+:)?f>)/.exec(content)?.[0]
    if (!formula || !results.has(address)) return whole
    const result = / t="array"/.test(formula) ? undefined : results.get(address)
    const [type, value] = storedAs(result)
    const prefix = name.slice(0, -1)
    const stored = value === undefined ? '' : `<${prefix}v>${escapeXml(value)}</${prefix}v>`
    return `<${name}${attributes.replace(/\st="[^"]*"/, '')}${type}>${formula}${stored}</${name}>`
  })
}

function storedAs(result: Result): [type: string, value?: string] {
  if (result === undefined) return ['']
  if (typeof result === 'object') return [' t="e"', result.error]
  if (typeof result === 'boolean') return [' t="b"', result ? '1' : '0']
  return [typeof result === 'string' ? ' t="str"' : '', String(result)]
}

/** Makes Excel calculate all formulas when it opens the workbook. */
function calculatingOnLoad(book: string): string {
  if (/<(?:\w+:)?calcPr\b[^>]*fullCalcOnLoad=/.test(book))
    return book.replace(/fullCalcOnLoad="[^"]*"/, 'fullCalcOnLoad="1"')
  if (/<(?:\w+:)?calcPr\b/.test(book)) return book.replace(/<((?:\w+:)?calcPr)\b/, '<$1 fullCalcOnLoad="1"')
  const before = ['definedNames', 'externalReferences', 'functionGroups', 'sheets']
  const last = before.map((name) => new RegExp(`</(\\w+:)?${name}>`).exec(book)).find(Boolean)
  if (!last) return book
  const place = last.index + last[0].length
  return `${book.slice(0, place)}<${last[1] ?? ''}calcPr fullCalcOnLoad="1"/>${book.slice(place)}`
}

/** Makes Excel refresh the pivot tables of a changed range when it opens the workbook. */
async function refreshPivots(file: JSZip, sheet: string, changed: CellRange): Promise<void> {
  for (const part of file.file(/^xl\/pivotCache\/pivotCacheDefinition\d*\.xml$/)) {
    const xml = await part.async('string')
    const source = [...readXml(xml)].find(
      (piece) => piece.kind === 'open' && piece.name.endsWith('worksheetSource'),
    )
    if (source?.kind !== 'open') continue
    const range = parseRange(source.attribute('ref') ?? '')
    const isOther = (source.attribute('sheet') ?? sheet) !== sheet || (range && !overlaps(range, changed))
    if (isOther) continue
    const plain = xml.replace(/ refreshOnLoad="[^"]*"/, '')
    file.file(part.name, plain.replace(/<((?:\w+:)?pivotCacheDefinition)\b/, '<$1 refreshOnLoad="1"'))
  }
}

/** Removes the list of formula cells. Excel recreates it, but reports a damaged file if the list is wrong. */
async function dropCalculationOrder(file: JSZip, read: (name: string) => Promise<string>): Promise<void> {
  if (!file.file('xl/calcChain.xml')) return
  file.remove('xl/calcChain.xml')
  const drop = async (part: string, element: RegExp) =>
    file.file(part, (await read(part)).replace(element, ''))
  await drop('[Content_Types].xml', /<Override\b[^>]*calcChain[^>]*\/>/)
  await drop('xl/_rels/workbook.xml.rels', /<Relationship\b[^>]*calcChain[^>]*\/>/)
}
