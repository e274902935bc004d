import { boxOfSymbol, emptyBox, symbolFontIn, tickedBox } from './boxes'
import { readXml, type Span } from './readXml'

/** An element around a text that restricts edits: they may not cross its limits, or not change it at all. */
interface Restriction {
  reason: string
  /** Whether the text can't be edited because the office program generates it. */
  isFixed?: boolean
  /** The marker that a form control still shows its hint. */
  placeholder?: Span
  /** The properties of a control that is a box to tick. */
  box?: BoxState
}

/** The element that stores whether a box is ticked. */
interface BoxState extends Span {
  isTicked: boolean
}

/** A tracked insertion around a text. */
export interface Insertion {
  author: string
  /** Its opening tag, unless there are other elements between it and the text's run. */
  tag?: string
}

/** The characters of a paragraph that come from one element of the XML. */
export interface Piece extends Span {
  /** A "mark" represents a picture, chart or note. A "box" can be ticked. */
  kind: 'text' | 'tab' | 'break' | 'mark' | 'box'
  text: string
  /** The XML with the formatting of its run. */
  formatting: string
  restriction?: Restriction
  insertion?: Insertion
  /** For a box whose state is stored apart from the character that shows it. */
  boxState?: Span
}

/** A paragraph as stored in the file. */
export interface Paragraph extends Span {
  kind: 'paragraph'
  text: string
  pieces: Piece[]
  /** The XML with the formatting of text at the end of the paragraph. */
  formatting: string
  style?: string
  /** The level in the outline, counted from 0. */
  outlineLevel?: number
  list?: { id?: string; level?: number }
  /** Whether it is an entry of the table of contents. */
  isContents?: boolean
  /** The cell, text box or header that contains it, and which must keep at least one paragraph. */
  holder?: { paragraphs: number }
  /** The footnote or endnote that contains it. */
  note?: string
}

export interface Cell extends Span {
  blocks: Block[]
  columns: number
}

export interface Row extends Span {
  cells: Cell[]
  isDeleted?: boolean
}

export interface Table extends Span {
  kind: 'table'
  rows: Row[]
}

/** A picture or chart outside of any paragraph. */
interface Mark extends Span {
  kind: 'mark'
  text: string
}

export type Block = Paragraph | Table | Mark

type Attributes = (name: string) => string | undefined

/**
 * Elements to skip: deleted or moved text, former formatting, copies of drawings for older programs, and page
 * numbers.
 */
const skippedElements = new Set(
  'w:del w:moveFrom w:pPrChange w:rPrChange w:tblPrChange w:sectPrChange mc:Fallback a:fld'.split(' '),
)

/**
 * Reads the paragraphs and tables of a part of an office document. Word and PowerPoint use the same names for them.
 * @param notes receives the footnotes and endnotes, in the order in which the text refers to them
 */
export function readBlocks(xml: string, notes: string[] = []): Block[] {
  const reader = new BlockReader(xml, notes)
  let skippedDepth = 0
  for (const piece of readXml(xml)) {
    const span = { start: piece.start, end: piece.end }
    if (piece.kind !== 'text' && skippedElements.has(piece.name)) {
      if (piece.name === 'w:del') reader.noteDeleted()
      skippedDepth += piece.kind === 'open' ? 1 : -1
    }
    if (skippedDepth > 0) continue
    if (piece.kind === 'text') reader.read(piece.text)
    else reader[piece.kind](piece.name, piece.attribute, span)
  }
  return reader.blocks
}

/** A field of the document: its instruction, then the text that the office program has computed from it. */
interface Field extends Restriction {
  instruction: string
}

interface Drawing extends Span {
  paragraph?: Paragraph
  kind?: string
  title?: string
}

const holders = /:(?:tc|txbxContent|txBody|hdr|ftr|footnote|endnote)$/

/** Elements that contain runs, besides tracked insertions. */
const runHolders = /^(?:p|hyperlink|smartTag|sdtContent|fldSimple|customXml|bdo|dir)$/

const boxFor = ({ isTicked }: BoxState) => (isTicked ? tickedBox : emptyBox)

const drawings = new Set(['w:drawing', 'w:pict', 'w:object', 'p:pic', 'p:graphicFrame'])

const drawingKinds: Record<string, string> = {
  'c:chart': '图表',
  'cx:chart': '图表',
  'pic:pic': '图片',
  'p:pic': '图片',
  'v:imagedata': '图片',
  'dgm:relIds': '图示',
  'o:OLEObject': '嵌入对象',
}

class BlockReader {
  readonly blocks: Block[] = []
  private readonly paragraphs: Paragraph[] = []
  private readonly tables: Table[] = []
  private readonly cells: Cell[] = []
  private readonly fields: Field[] = []
  private readonly holders: { paragraphs: number }[] = []
  private readonly drawings: Drawing[] = []
  private readonly restrictions: Restriction[] = []
  /** The formatting of the open runs. There can be several, because a text box is inside a run. */
  private readonly runs: { formatting: string; insertion?: Insertion }[] = []
  /** The open elements that can contain runs. Undefined for those that aren't tracked insertions. */
  private readonly runHolders: (Insertion | undefined)[] = []
  private isInRowProperties = false
  private box?: BoxState
  private formattingStart = 0
  private breakStart = 0
  private textStart = -1
  private text = ''
  private isInstruction = false
  private note?: string

  constructor(
    private readonly xml: string,
    private readonly notes: string[],
  ) {}

  /** Leaves out a table row that is marked as deleted. */
  noteDeleted(): void {
    if (this.isInRowProperties) this.tables.at(-1)!.rows.at(-1)!.isDeleted = true
  }

  read(text: string): void {
    if (this.textStart >= 0) this.text += text
    if (this.isInstruction && this.fields.length > 0) this.fields.at(-1)!.instruction += text
  }

  open(fullName: string, attribute: Attributes, span: Span): void {
    this.openDrawing(fullName, attribute, span)
    if (holders.test(fullName)) this.holders.push({ paragraphs: 0 })
    const name = fullName.replace(/^[wam]:/, '')
    const paragraph = this.paragraphs.at(-1)
    const value = attribute('w:val')
    if (runHolders.test(name)) this.runHolders.push(undefined)
    if (name === 'p') {
      const fresh: Paragraph = { kind: 'paragraph', text: '', pieces: [], formatting: '', ...span }
      if (this.note) fresh.note = this.note
      this.paragraphs.push(fresh)
    } else if (name === 'r') this.runs.push({ formatting: '', insertion: this.insertionOfRun() })
    else if (name === 't') [this.textStart, this.text] = [span.start, '']
    else if (name === 'tbl') this.tables.push({ kind: 'table', rows: [], ...span })
    else if (name === 'tr') this.tables.at(-1)?.rows.push({ cells: [], ...span })
    else if (name === 'tc') this.cells.push({ blocks: [], columns: 1, ...span })
    else if (name === 'gridSpan') this.cells.at(-1)!.columns = Math.min(Number(value) || 1, 100)
    else if (name === 'footnote' || name === 'endnote') this.note = `${name} ${attribute('w:id')}`
    else if (name === 'br') this.breakStart = span.start
    else if (name === 'instrText') this.isInstruction = true
    else if (name === 'fldChar') this.changeField(attribute('w:fldCharType'))
    else if (name === 'fldSimple') this.fields.push(fieldOf(attribute('w:instr') ?? ''))
    else if (name === 'rPr' || name === 'endParaRPr') this.formattingStart = span.start
    else if (name === 'sdt') this.restrictions.push({ reason: paragraph ? '表单控件' : '' })
    else if (name === 'ins' || name === 'moveTo')
      this.runHolders.push({ author: attribute('w:author') ?? '', tag: this.xml.slice(span.start, span.end) })
    else if (name === 'trPr') this.isInRowProperties = true
    else if (name === 'checkBox' || name === 'w14:checkbox') this.box = { ...span, isTicked: false }
    else if (/^(?:w14:checked|checked|default)$/.test(name) && this.box)
      this.box.isTicked = !/^(?:0|false|off)$/.test(value ?? attribute('w14:val') ?? '')
    else if (name === 'sym') this.addSymbol(attribute, span)
    else if (name === 'oMath') this.restrictions.push({ reason: '公式', isFixed: true })
    else if (name === 'showingPlcHdr') this.changeRestriction({ placeholder: span })
    else if (name === 'dataBinding') this.changeRestriction({ reason: '与文档属性相连的控件', isFixed: true })
    else if (name === 'lock' && /content/i.test(value ?? ''))
      this.changeRestriction({ reason: '锁定的表单控件', isFixed: true })
    else if (!paragraph) return
    else if (name === 'pStyle') paragraph.style = value
    else if (name === 'outlineLvl') paragraph.outlineLevel = Number(value)
    else if (name === 'ilvl') paragraph.list = { ...paragraph.list, level: Number(value) }
    else if (name === 'numId') paragraph.list = { ...paragraph.list, id: value }
  }

  close(fullName: string, attribute: Attributes, span: Span): void {
    this.closeDrawing(fullName, span)
    if (holders.test(fullName)) this.holders.pop()
    const name = fullName.replace(/^[wam]:/, '')
    const paragraph = this.paragraphs.at(-1)
    const isInRun = this.runs.length > 0
    if (runHolders.test(name) || name === 'ins' || name === 'moveTo') this.runHolders.pop()
    if (name === 'r') this.runs.pop()
    else if (name === 't') this.closeText(span)
    else if (name === 'rPr') {
      const formatting = this.xml.slice(this.formattingStart, span.end)
      if (isInRun) this.runs.at(-1)!.formatting = formatting
      else if (paragraph && paragraph.pieces.length === 0) paragraph.formatting = formatting
    } else if (name === 'endParaRPr' && paragraph)
      paragraph.formatting = this.xml.slice(this.formattingStart, span.end)
    else if (name === 'tab' && isInRun)
      this.add('tab', '\t', span) // outside of a run, the element defines a tab stop
    else if (name === 'br') this.add('break', '\n', { start: this.breakStart, end: span.end })
    else if (name === 'cr') this.add('break', '\n', span)
    else if (name === 'noBreakHyphen') this.add('mark', '-', span)
    else if (name === 'footnoteReference' || name === 'endnoteReference') {
      const note = `${name.replace('Reference', '')} ${attribute('w:id')}`
      if (!this.notes.includes(note)) this.notes.push(note)
      this.add('mark', noteMark(note, this.notes), span)
    } else if (name === 'footnote' || name === 'endnote') this.note = undefined
    else if (name === 'instrText') this.isInstruction = false
    else if (name === 'fldSimple') this.fields.pop()
    else if (/^(?:sdt|oMath)$/.test(name)) this.restrictions.pop()
    else if (name === 'p') this.closeParagraph(span)
    else if (name === 'tc') {
      const cell = this.cells.pop()!
      this.tables
        .at(-1)
        ?.rows.at(-1)
        ?.cells.push({ ...cell, end: span.end })
    } else if (name === 'tr') {
      const { rows } = this.tables.at(-1)!
      rows.at(-1)!.end = span.end
      if (rows.at(-1)!.isDeleted) rows.pop()
    } else if (name === 'trPr') this.isInRowProperties = false
    else if (name === 'w14:checkbox') {
      this.changeRestriction({ box: { ...this.box!, end: span.end } })
      this.box = undefined
    } else if (name === 'checkBox') this.closeFormBox(span)
    else if (name === 'tbl') this.put({ ...this.tables.pop()!, end: span.end })
  }

  private closeText({ end }: Span): void {
    const span = { start: this.textStart, end }
    this.textStart = -1
    const font = symbolFontIn(this.runs.at(-1)?.formatting ?? '')
    const symbol = font && this.text.length === 1 && boxOfSymbol(font, this.text.charCodeAt(0))
    if (symbol) this.addBox(symbol, span)
    else if (this.restrictions.at(-1)?.box && this.text.trim()) this.addBox('', span)
    else this.add('text', this.text, span)
  }

  private addSymbol(attribute: Attributes, span: Span): void {
    const symbol = boxOfSymbol(attribute('w:font') ?? '', parseInt(attribute('w:char') ?? '', 16))
    if (symbol || this.restrictions.at(-1)?.box) this.addBox(symbol ?? '', span)
  }

  /** Adds a box. A form control's own state counts, not the character that shows it. */
  private addBox(symbol: string, span: Span): void {
    const state = this.restrictions.at(-1)?.box
    this.add('box', state ? boxFor(state) : symbol, span)
    if (state) this.paragraphs.at(-1)!.pieces.at(-1)!.boxState = state
  }

  /** Adds the box of a form field. Word draws it itself, so there is no character. */
  private closeFormBox({ end }: Span): void {
    const state = { ...this.box!, end }
    this.box = undefined
    this.add('box', boxFor(state), state)
    Object.assign(this.paragraphs.at(-1)?.pieces.at(-1) ?? {}, {
      boxState: state,
      restriction: { reason: '表单域', isFixed: true },
    })
  }

  private insertionOfRun(): Insertion | undefined {
    const insertion = this.runHolders.findLast(Boolean)
    return insertion === this.runHolders.at(-1) ? insertion : insertion && { author: insertion.author }
  }

  private closeParagraph({ end }: Span): void {
    const paragraph = this.paragraphs.pop()!
    const { pieces } = paragraph
    const isOfContents = ({ restriction }: Piece) => restriction?.reason === contents
    paragraph.end = end
    paragraph.holder = this.holders.at(-1)
    if (paragraph.holder) paragraph.holder.paragraphs++
    paragraph.text = pieces.map(({ text }) => text).join('')
    const hasContents = pieces.some(isOfContents) || this.fields.some(({ reason }) => reason === contents)
    if (hasContents && pieces.every((piece) => isOfContents(piece) || !piece.text.trim()))
      paragraph.isContents = true
    this.put(paragraph)
  }

  private openDrawing(name: string, attribute: Attributes, { start, end }: Span): void {
    if (drawings.has(name)) this.drawings.push({ start, end, paragraph: this.paragraphs.at(-1) })
    const drawing = this.drawings.at(-1)
    if (!drawing) return
    drawing.kind ??= drawingKinds[name]
    if (/:(?:docPr|cNvPr)$/.test(name)) drawing.title ??= attribute('descr') || attribute('title')
  }

  private closeDrawing(name: string, { end }: Span): void {
    if (!drawings.has(name)) return
    const { start, kind, title, paragraph } = this.drawings.pop()!
    if (!kind) return // a shape without a picture
    const text = `[${kind}${title ? `：${title.replace(/[\s[\]|]+/g, ' ').trim()}` : ''}]`
    if (paragraph) this.add('mark', text, { start, end }, paragraph)
    else this.put({ kind: 'mark', text, start, end })
  }

  private changeField(type?: string): void {
    if (type === 'begin') this.fields.push({ reason: '', instruction: '' })
    else if (type === 'end') this.fields.pop()
    else if (type === 'separate' && this.fields.length > 0)
      this.fields.push(fieldOf(this.fields.pop()!.instruction))
  }

  private changeRestriction(change: Partial<Restriction>): void {
    const restriction = this.restrictions.at(-1)
    if (restriction) Object.assign(restriction, change)
  }

  private add(kind: Piece['kind'], text: string, { start, end }: Span, to = this.paragraphs.at(-1)): void {
    const isBinding = ({ reason }: Restriction) => Boolean(reason)
    const restriction =
      this.fields.find(({ reason }) => reason === contents) ??
      this.fields.findLast(isBinding) ??
      this.restrictions.findLast(isBinding)
    const { formatting = '', insertion } = this.runs.at(-1) ?? {}
    to?.pieces.push({
      kind,
      text,
      formatting,
      start,
      end,
      ...(restriction && { restriction }),
      ...(insertion && { insertion }),
    })
  }

  private put(block: Block): void {
    ;(this.cells.at(-1)?.blocks ?? this.blocks).push(block)
  }
}

/** Returns the reference to a note, such as "[^2]". Footnotes and endnotes are numbered separately, as in Word. */
export function noteMark(note: string, notes: readonly string[]): string {
  const [kind = ''] = note.split(' ')
  const number = notes.filter((other) => other.startsWith(kind)).indexOf(note) + 1
  return `[^${kind === 'endnote' ? '尾注' : ''}${number}]`
}

const contents = '目录'

/** Returns the field for an instruction. The text of links and of form fields may be edited. */
function fieldOf(instruction: string): Field {
  const kind = /^\s*(\w+)/.exec(instruction)?.[1]?.toUpperCase() ?? ''
  if (kind === 'HYPERLINK') return { instruction, reason: '' }
  if (kind === 'FORMTEXT') return { instruction, reason: '表单域' }
  if (kind === 'TOC') return { instruction, reason: contents, isFixed: true }
  return { instruction, reason: `自动更新的域（${kind}）`, isFixed: true }
}
