/*
 * Carries edits of a document's displayed lines back into its XML. The old and new lines are
 * compared, and each difference becomes a changed, removed or added line; table rows are split
 * into cells, whose lines take the same path again. Nothing is written at once: text changes and
 * removed rows are collected, other edits go to the part's XmlEdits, and `finish` turns them all
 * into new XML. Positions therefore refer to the original XML throughout, and `finish` has to come
 * last. Edits that can't be expressed throw an error.
 */
import {
  type Cell,
  type Paragraph,
  readBlocks,
  type Row,
  type Table,
} from '../../../base/documents/readBlocks'
import type { ShownLine, ShownRow, ShownText } from '../../../base/documents/shownLines'
import { compareLines } from '../../../../shared/text/diff/compareLines'
import { changedWords, changeParagraph, newRuns, type TextChange } from './changeParagraph'
import { pairLines } from './pairLines'
import {
  withoutAddedMarks,
  cellsOf,
  isOnlyPrefix,
  isRule,
  isTableRow,
  levelOf,
  convertLineBreaks,
  withoutHeadingMarks,
  withoutPrefix,
} from './markdownLines'
import { Revisions, withoutRevisions } from './Revisions'
import { tableTemplate } from './tableTemplate'
import { XmlEdits } from './XmlEdits'

const textIn = ({ source }: ShownLine): ShownText | undefined =>
  source && 'paragraph' in source ? source : undefined
const rowIn = ({ source }: ShownLine): ShownRow | undefined =>
  source && 'row' in source ? source : undefined

/** A table cell, and the name of the file part that contains it. */
interface CellInPart {
  cell: Cell
  part: string
}

/** Applies changes in the displayed lines of a document to the XML parts that the lines come from. */
export class ChangedDocument {
  private readonly parts: Map<string, XmlEdits>
  /**
   * Changes are collected per paragraph, because several displayed lines can come from one
   * paragraph and their offsets all refer to its original text.
   */
  private readonly texts = new Map<Paragraph, { part: string; changes: TextChange[] }>()
  private readonly removedLines = new Set<ShownLine>()
  /** The number of paragraphs removed from each cell or text box. */
  private readonly removedParagraphs = new Map<object, number>()
  /**
   * Rows are held back until `finish`, since only then is it known whether the whole table goes.
   */
  private readonly removedRows = new Map<Table, { part: string; rows: Row[] }>()

  constructor(
    parts: ReadonlyMap<string, string>,
    private readonly revisions: Revisions,
    private readonly contents: readonly Paragraph[] = [],
  ) {
    this.parts = new Map([...parts].map(([name, xml]) => [name, new XmlEdits(xml)]))
  }

  /** Returns the new XML of all changed parts. */
  finish(): Map<string, string> {
    // A table that loses all its rows is removed as a whole, because a table without rows isn't
    // valid. If removed rows are kept as tracked revisions, the marked XML isn't empty, so the
    // table has to stay around them.
    for (const [table, { part, rows }] of this.removedRows) {
      const xml = this.xmlOf(part)
      const marked = rows.map((row) => this.revisions.markRemoved(xml.source.slice(row.start, row.end)))
      if (rows.length === table.rows.length && !marked.some(Boolean)) xml.replace(table, '')
      else rows.forEach((row, index) => xml.replace(row, marked[index]!))
    }
    for (const [paragraph, { part, changes }] of this.texts)
      changeParagraph(paragraph, changes, this.xmlOf(part), this.revisions)
    const changed = [...this.parts].filter(([, xml]) => !xml.isEmpty)
    return new Map(changed.map(([name, xml]) => [name, xml.apply()]))
  }

  /**
   * `place` is given only for the lines of a table cell; it tells where text can go if the cell
   * shows no lines yet.
   */
  changeLines(lines: readonly ShownLine[], fresh: readonly string[], place?: CellInPart): void {
    const old = lines.map(({ text }) => text)
    for (const { from, to, newFrom, newTo } of compareLines(old, fresh)) {
      const texts = joinedRows(lines.slice(from, to), fresh.slice(newFrom, newTo))
      let last = from - 1
      let added: string[] = []
      const add = () => {
        if (added.length > 0) this.addLines(lines, last, added, place)
        added = []
      }
      for (const pair of pairLines(old.slice(from, to), texts)) {
        if (pair.old === undefined) {
          added.push(texts[pair.fresh!]!)
          continue
        }
        add()
        last = from + pair.old
        const text = pair.fresh === undefined ? undefined : texts[pair.fresh]!
        // A line of which only the prefix is left, such as a bare list mark, counts as removed,
        // like a line without a counterpart.
        if (text === undefined || isOnlyPrefix(text, lines[last]!)) this.removeLine(lines, last)
        else if (text !== old[last]) this.changeLine(lines[last]!, text)
      }
      add()
    }
  }

  /** Replaces the text of a cell in a copied table row. */
  replaceCellText({ cell, part }: CellInPart, text: string): void {
    // The first paragraph takes the whole text and the others are dropped, so that nothing of the
    // copied row's content remains.
    const [first, ...others] = cell.blocks.filter((block) => block.kind === 'paragraph')
    for (const other of others) this.xmlOf(part).replace(other, '')
    if (!first) return
    const fresh = convertLineBreaks(text)
    // Replacing the full text would also replace a text box anchored in it, so then only the words
    // that differ are changed.
    const hasBoxes = first.pieces.some(({ kind }) => kind === 'box')
    this.changeText(
      first,
      part,
      hasBoxes ? changedWords(first.text, fresh) : [{ from: 0, to: first.text.length, text: fresh }],
    )
  }

  private xmlOf(part: string): XmlEdits {
    return this.parts.get(part)!
  }

  private changeLine(line: ShownLine, text: string): void {
    const shown = textIn(line)
    const row = rowIn(line)
    if (shown) {
      const { paragraph, from, to } = shown
      const before = paragraph.text.slice(from, to)
      const isHeading = levelOf(line.prefix) > 0
      const isBare = !line.text.trim().startsWith(line.prefix.trim())
      const words = withoutAddedMarks(isBare ? withoutHeadingMarks(text) : withoutPrefix(text, line), before)
      // A heading is displayed on one line, so its line breaks are compared as spaces. One
      // character stands for one, which keeps the offsets valid for the original text.
      const changes = changedWords(isHeading ? before.replaceAll('\n', ' ') : before, words, from)
      this.changeText(paragraph, line.part, changes)
      if (isHeading) this.changeContents(before, words, line.part)
    } else if (row) this.changeRow(row, text, line.part)
    else if (!isRule(text)) rejectAddedLine(line)
  }

  /** Updates the heading in the table of contents, because Word only regenerates the table on request. */
  private changeContents(heading: string, words: string, part: string): void {
    for (const entry of this.contents) {
      // The page number after the tab is cut off. A contents entry can have a number before the
      // heading, so only the end has to match: for "1.2 Scope" and the heading "Scope", the
      // changes start at 9 - 5 = 4.
      const title = entry.text.replace(/\t\d*\s*$/, '')
      if (title.endsWith(heading))
        this.changeText(entry, part, changedWords(heading, words, title.length - heading.length))
    }
  }

  private changeText(paragraph: Paragraph, part: string, changes: TextChange[]): void {
    const earlier = this.texts.get(paragraph)?.changes ?? []
    this.texts.set(paragraph, { part, changes: [...earlier, ...changes] })
  }

  private changeRow({ columns }: ShownRow, text: string, part: string): void {
    const cells = cellsOf(text)
    // Surplus empty cells at the end are tolerated: a, b, c and an empty cell fit three columns.
    // Any other difference is refused, because the texts would land in the wrong columns.
    while (cells.length > columns.length && cells.at(-1) === '') cells.pop()
    if (cells.length !== columns.length)
      throw new Error(
        `没有写入：表格这一行有 ${columns.length} 列，newString 里有 ${cells.length} 列。加减列请用 code-exec（可加载 jszip）`,
      )
    for (const [index, column] of columns.entries()) {
      const fresh = cells[index]!
      // A column without an entry is covered by a merged cell to its left, so it has no place for
      // text and must stay empty.
      if (!column && fresh) throw new Error(`没有写入：“${fresh}” 所在的列和左边的单元格合并在一起`)
      if (!column) continue
      // These copies are new objects, while `removedLines` goes by identity. That works because
      // `removeLine` only looks up lines from the array that it was given.
      const lines = column.lines.map((line) => ({ ...line, text: line.text.trim() }))
      const texts = convertLineBreaks(fresh).split('\n')
      const filled = texts.map((line) => line.trim()).filter(Boolean)
      this.changeLines(lines, filled, { cell: column.cell, part })
    }
  }

  private removeLine(lines: readonly ShownLine[], at: number): void {
    const line = lines[at]!
    this.removedLines.add(line)
    const row = rowIn(line)
    if (row) {
      const rows = this.removedRows.get(row.table)?.rows ?? []
      this.removedRows.set(row.table, { part: line.part, rows: [...rows, row.row] })
    }
    const shown = textIn(line)
    if (!shown) return row ? undefined : rejectAddedLine(line)
    const { paragraph, from, to } = shown
    // The lines of the text boxes that are anchored in a paragraph come before its own lines.
    const inside = lines.filter((other) => other.part === line.part && isWithin(other, paragraph))
    const all = inside.filter((other) => textIn(other)?.paragraph === paragraph)
    const { source } = this.xmlOf(line.part)
    const { holder } = paragraph
    // A cell or text box must keep at least one paragraph. With two in it, the first removal finds
    // 2 left and goes ahead, and the second finds 1 and only clears the text.
    const left = holder ? holder.paragraphs - (this.removedParagraphs.get(holder) ?? 0) : Infinity
    // A paragraph goes only when the last of its lines is removed, including those in its text
    // boxes. Until then each line just has its text deleted.
    const isEmpty = inside.every((other) => this.removedLines.has(other))
    if (isEmpty && left > 1 && canRemoveParagraph(paragraph, source)) {
      if (holder) this.removedParagraphs.set(holder, (this.removedParagraphs.get(holder) ?? 0) + 1)
      // The text changes collected so far must be dropped, or `finish` would edit a paragraph that
      // is already replaced.
      this.texts.delete(paragraph)
      const xml = source.slice(paragraph.start, paragraph.end)
      this.xmlOf(line.part).replace(paragraph, this.revisions.markRemoved(xml) || unpairedMarks(xml))
      return
    }
    // A removed line takes the line break before it along; the first line takes the one after it.
    const isFirst = all[0] === line
    // In "a\nb\nc", removing b deletes 1 to 3 and removing a deletes 0 to 2, so no blank line is
    // left behind.
    const span = all.length === 1 ? { from, to } : isFirst ? { from, to: to + 1 } : { from: from - 1, to }
    this.changeText(paragraph, line.part, [{ ...span, text: '' }])
  }

  private addLines(lines: readonly ShownLine[], after: number, texts: string[], place?: CellInPart): void {
    const anchor = lines[after]
    const next = lines[after + 1]
    // The rule below a table's header has no source of its own, so lines added after it count as
    // added after the header row.
    const row = anchor && (rowIn(anchor) ?? (isRule(anchor.text) ? rowIn(lines[after - 1]!) : undefined))
    const isNewTable = texts.some(isRule)
    if (row && texts.every(isTableRow) && !isNewTable) return this.addRows(row, texts, anchor.part)
    const before = anchor && textIn(anchor)
    // Between two lines of one paragraph, the new lines become line breaks inside it instead of
    // splitting it.
    if (before && next && before.paragraph === textIn(next)?.paragraph) {
      const text = `\n${texts.join('\n')}`
      return this.changeText(before.paragraph, anchor.part, [{ from: before.to, to: before.to, text }])
    }
    // If the line before has no position in the XML, or there is none, the new content goes in
    // front of the next line.
    const isFirst = offsetOf(anchor) === undefined
    const beside = isFirst ? next : anchor
    const spot = offsetOf(beside, isFirst ? 'start' : 'end')
    if (!beside || spot === undefined) return this.fillEmptyCell(texts, place)
    const isBesideTable = (line?: ShownLine) => line !== undefined && rowIn(line) !== undefined
    let xml = ''
    for (let at = 0; at < texts.length; at++) {
      const end = texts.findIndex((text, index) => index >= at && !isTableRow(text))
      // Adjacent table rows form one table. For a paragraph followed by three rows, the second
      // round takes rows 1 to 3 and moves `at` to 3, so that the loop goes on at 4.
      const rows = texts.slice(at, end < 0 ? texts.length : end)
      if (rows.length === 0) xml += this.newParagraph(lines, beside, texts[at]!)
      else {
        // Word merges adjacent tables, so an empty paragraph is put between them.
        const isFirstBlock = at === 0 && (row !== undefined || isBesideTable(anchor))
        at += rows.length - 1
        const isLastBlock = at === texts.length - 1 && isBesideTable(next)
        const table = this.newTable(lines, beside, rows)
        xml += `${isFirstBlock ? '<w:p/>' : ''}${table}${isLastBlock ? '<w:p/>' : ''}`
      }
    }
    this.xmlOf(beside.part).insert(spot, this.revisions.markNew(xml))
  }

  /** Returns the XML of a new table, formatted like the previous table or else like the first one. */
  private newTable(lines: readonly ShownLine[], beside: ShownLine, texts: string[]): string {
    if (!beside.part.startsWith('word/'))
      throw new Error('没有写入：幻灯片上的新表格请用 code-exec 加入（可加载 jszip）')
    const tables = lines.flatMap((line) => (line.part === beside.part ? (rowIn(line)?.table ?? []) : []))
    const place = offsetOf(beside) ?? 0
    // The search starts from the insertion point, so the closest table before it serves as the
    // model; a table further down is used only if there is none.
    const model = tables.findLast(({ start }) => start <= place) ?? tables[0]
    const { source } = this.xmlOf(beside.part)
    const rows = texts.filter((text) => !isRule(text))
    // The widest row sets the number of columns.
    const columns = Math.max(...rows.map((text) => cellsOf(text).length))
    const xmlOfSpan = ({ start, end }: Row | Table) => withoutRevisions(source.slice(start, end))
    const { open, head, body } = tableTemplate(
      columns,
      model && xmlOfSpan(model),
      model?.rows.slice(0, 2).map(xmlOfSpan),
    )
    return `${open}${rows.map((text, index) => filledRow(index === 0 ? head : body, text)).join('')}</w:tbl>`
  }

  /** Writes text into an empty cell. */
  private fillEmptyCell(texts: string[], place?: CellInPart): void {
    const paragraph = place?.cell.blocks.find((block) => block.kind === 'paragraph')
    if (!paragraph) throw new Error('没有写入：文件里没有可以放这段文字的位置')
    this.changeText(paragraph, place!.part, [{ from: 0, to: 0, text: texts.join('\n') }])
  }

  /**
   * Returns the XML of a new paragraph, formatted like the nearest heading of the same level or the nearest plain
   * paragraph.
   */
  private newParagraph(lines: readonly ShownLine[], beside: ShownLine, text: string): string {
    const wanted = levelOf(text)
    const place = lines.indexOf(beside)
    const alike = [...lines.keys()].filter((at) => {
      const line = lines[at]!
      return line.part === beside.part && textIn(line) && levelOf(line.prefix) === wanted
    })
    // Lines whose prefix takes more off the new text than heading marks, such as a number, are
    // preferred as the model, so that a numbered text gets real numbering instead of typed digits.
    const counted = alike.filter(
      (at) => lines[at]!.prefix && withoutPrefix(text, lines[at]!) !== withoutHeadingMarks(text),
    )
    const nearest = (counted.length > 0 ? counted : alike).reduce<number | undefined>(
      (a, b) => (a !== undefined && Math.abs(a - place) <= Math.abs(b - place) ? a : b),
      undefined,
    )
    const model = nearest === undefined ? undefined : lines[nearest]
    if (!model && wanted > 0) throw new Error(`没有写入：文件里没有这一级标题可以参照：${text}`)
    const prefix = beside.part.startsWith('ppt/') ? 'a' : 'w'
    if (!model) return `<${prefix}:p>${newRuns(text.trim(), '', prefix)}</${prefix}:p>`
    const { start, end, pieces, formatting } = textIn(model)!.paragraph
    // The longest piece of text sets the formatting, so a single bold word doesn't make the whole
    // new paragraph bold. Without any text, the paragraph's own formatting is used.
    const longest = pieces
      .filter(({ kind }) => kind === 'text')
      .reduce((a, b) => (b.text.length > a.text.length ? b : a), { text: '', formatting })
    const properties = propertiesOf(this.xmlOf(model.part).source.slice(start, end))
    return `<${prefix}:p>${properties}${newRuns(withoutPrefix(text, model).trim(), longest.formatting, prefix)}</${prefix}:p>`
  }

  /** Adds rows that are formatted like the row above, but not like the table's header row. */
  private addRows({ row, table }: ShownRow, texts: string[], part: string): void {
    // The second row is the model below a header; a table with nothing but a header can only offer
    // that. The new rows still go after `row`, not after the model.
    const model = row === table.rows[0] ? (table.rows[1] ?? row) : row
    const xml = this.xmlOf(part)
    const source = xml.source.slice(model.start, model.end)
    const fresh = texts.filter((text) => !isRule(text)).map((text) => filledRow(source, text))
    xml.insert(row.end, this.revisions.markNew(fresh.join('')))
  }
}

/** Throws if a line that was only added for display is changed. A table's rule is removed together with its table. */
function rejectAddedLine({ text }: ShownLine): void {
  if (!isRule(text))
    throw new Error(
      `没有写入：“${text}” 是读取时加上的，不是文件里的文字。要删改图片或整页，请用 code-exec（可加载 jszip）`,
    )
}

/** Joins lines that were written for one table cell into a single row with `<br>`. */
function joinedRows(old: readonly ShownLine[], fresh: readonly string[]): readonly string[] {
  // This applies only if one old row was replaced by several lines. "| a | b" and "c |" join to "|
  // a | b<br>c |", which has the two cells of the old row again.
  const columns = old.length === 1 ? rowIn(old[0]!)?.columns.length : undefined
  if (!columns || fresh.length < 2 || fresh.every(isTableRow)) return fresh
  const joined = fresh.join('<br>')
  return cellsOf(joined).length === columns ? [joined] : fresh
}

/** Returns the position in the XML where the element of a line ends or starts. */
function offsetOf(line: ShownLine | undefined, side: 'start' | 'end' = 'end'): number | undefined {
  const source = line?.source
  if (!source) return undefined
  // For a row, this is the edge of its whole table, so paragraphs added beside it land outside of
  // the table.
  return 'paragraph' in source ? source.paragraph[side] : source.table[side]
}

function isWithin({ source }: ShownLine, { start, end }: Paragraph): boolean {
  if (!source) return false
  const place = 'paragraph' in source ? source.paragraph : source.row
  return place.start >= start && place.end <= end
}

/** Whether a paragraph can be removed: not if it ends a section. Throws if it contains only half of a field. */
function canRemoveParagraph({ start, end }: Paragraph, source: string): boolean {
  const xml = source.slice(start, end)
  // This is one more than the number of occurrences, which doesn't matter when two counts are
  // compared.
  const count = (mark: string) => xml.split(mark).length
  if (count('w:fldCharType="begin"') !== count('w:fldCharType="end"'))
    throw new Error('没有写入：要删的段落里有一个域的开头或结尾，删掉它会损坏文件')
  // Word stores a section's settings in its last paragraph; without them the section would merge
  // with the next one.
  return !xml.includes('<w:sectPr')
}

/**
 * Returns the bookmark and comment marks whose other end lies outside of the paragraph, because those must be kept.
 */
function unpairedMarks(xml: string): string {
  const marks = xml.match(/<w:(?:bookmark|commentRange)(?:Start|End)\b[^>]*\/>/g) ?? []
  // Bookmarks and comments are numbered separately, so the kind is part of the key: bookmark 3 and
  // comment 3 aren't a pair.
  const idOf = (mark: string) =>
    `${/w:(?:bookmark|comment)/.exec(mark)?.[0]} ${/w:id="([^"]*)"/.exec(mark)?.[1]}`
  return marks.filter((mark) => marks.filter((other) => idOf(other) === idOf(mark)).length === 1).join('')
}

/** Returns a paragraph's formatting and numbering without its section properties. */
function propertiesOf(paragraph: string): string {
  // A copied section setting would start another section at the new paragraph.
  const plain = withoutRevisions(paragraph).replace(/<w:(sectPr)\b(?:[^>]*\/>|[^]*?<\/w:\1>)/g, '')
  return /^<[wa]:p\b[^>]*>\s*(<([wa]:pPr)\b(?:[^>]*\/>|[^]*?<\/\2>))/.exec(plain)?.[1] ?? ''
}

/** For copies, which are marked as a whole. */
const unmarked = new Revisions('', false, 0)

/** Copies a table row with new texts, without elements that may occur only once in a file. */
function filledRow(row: string, text: string): string {
  const source = withoutRevisions(row)
    .replace(/ w14:(?:paraId|textId)="[^"]*"/g, '')
    .replace(/<w:(?:bookmarkStart|bookmarkEnd|comment\w+)\b[^>]*\/>|<a:extLst>[^]*?<\/a:extLst>/g, '')
  const prefix = source.startsWith('<a:') ? 'a' : 'w'
  const [open, close] = [`<${prefix}:tbl>`, `</${prefix}:tbl>`]
  const part = 'row'
  // The row is wrapped in a table so that it can be read and edited as a small document of its
  // own.
  const xml = open + source + close
  const changed = new ChangedDocument(new Map([[part, xml]]), unmarked)
  const [table] = readBlocks(xml)
  const cells = cellsOf(text)
  // A cell that spans three columns yields itself and two undefined entries, so that the indexes
  // match those of the displayed cells.
  const columns = (table?.kind === 'table' ? (table.rows[0]?.cells ?? []) : []).flatMap((cell) => [
    cell,
    ...new Array<undefined>(cell.columns - 1).fill(undefined),
  ])
  if (cells.length !== columns.length)
    throw new Error(`没有写入：表格有 ${columns.length} 列，新的一行有 ${cells.length} 列：${text}`)
  for (const [index, cell] of columns.entries())
    if (cell) changed.replaceCellText({ cell, part }, cells[index]!)
  // `finish` returns only changed parts, hence the fallback. The slice takes the wrapping tags off
  // again, 7 characters in front and 8 at the end.
  return (changed.finish().get(part) ?? xml).slice(open.length, -close.length)
}
