import { readXml, type Span } from './readXml'

/** Something around a text that an edit may not reach across, or not touch at all. */
export interface Bound {
  reason: string
  /** The program that shows the document writes this text itself. */
  isFixed?: boolean
  /** Says that a form control still shows its hint. */
  placeholder?: Span
}

/** Characters of a paragraph that come from one element of the XML. */
export interface Piece extends Span {
  /** A mark stands for a picture, a chart or a note; `deleted` holds the place of a deletion that is tracked. */
  kind: 'text' | 'tab' | 'break' | 'mark' | 'deleted'
  text: string
  /** The XML that says how its run looks. */
  look: string
  bound?: Bound
}

/** A paragraph as it stands in the file. */
export interface Paragraph extends Span {
  kind: 'paragraph'
  text: string
  pieces: Piece[]
  /** The XML that says how text looks at its end. */
  look: string
  style?: string
  /** Of the outline, from 0 on. */
  outlineLevel?: number
  list?: { id?: string; level?: number }
  /** An entry of the table of contents. */
  isContents?: boolean
  /** What holds it: a cell, a text box or a header must keep one paragraph. */
  holder?: { paragraphs: number }
  /** The footnote or endnote that it belongs to. */
  note?: string
}

export interface Cell extends Span {
  blocks: Block[]
  columns: number
}

export interface Row extends Span {
  cells: Cell[]
}

export interface Table extends Span {
  kind: 'table'
  rows: Row[]
}

/** A picture or chart that stands outside of any paragraph. */
interface Mark extends Span {
  kind: 'mark'
  text: string
}

export type Block = Paragraph | Table | Mark

type Attributes = (name: string) => string | undefined

/** What was deleted or moved away, former looks, drawings that are repeated for older programs, and page numbers. */
const unseen = new Set(
  'w:del w:moveFrom w:pPrChange w:rPrChange w:tblPrChange w:sectPrChange mc:Fallback a:fld'.split(' '),
)

/**
 * The paragraphs and tables of a part of an office document. Word and PowerPoint name them alike.
 * @param notes gets the footnotes and endnotes in the order in which the text refers to them
 */
export function readBlocks(xml: string, notes: string[] = []): Block[] {
  const reader = new BlockReader(xml, notes)
  let unseenDepth = 0
  for (const piece of readXml(xml)) {
    const span = { start: piece.start, end: piece.end }
    if (piece.kind !== 'text' && unseen.has(piece.name)) {
      if (unseenDepth === 0 && /^w:(?:del|moveFrom)$/.test(piece.name)) reader.noteDeleted(span)
      unseenDepth += piece.kind === 'open' ? 1 : -1
    }
    if (unseenDepth > 0) continue
    if (piece.kind === 'text') reader.read(piece.text)
    else reader[piece.kind](piece.name, piece.attribute, span)
  }
  return reader.blocks
}

/** A field: its instruction, then the text that was worked out from it. */
interface Field extends Bound {
  instruction: string
}

interface Drawing extends Span {
  paragraph?: Paragraph
  kind?: string
  title?: string
}

const holders = /:(?:tc|txbxContent|txBody|hdr|ftr|footnote|endnote)$/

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
  private readonly bounds: Bound[] = []
  /** The looks of the runs that are open: a text box stands inside of one. */
  private readonly runs: { look: string }[] = []
  private lookStart = 0
  private breakStart = 0
  private textStart = -1
  private text = ''
  private isInstruction = false
  private note?: string

  constructor(
    private readonly xml: string,
    private readonly notes: string[],
  ) {}

  noteDeleted(span: Span): void {
    if (this.runs.length === 0) this.add('deleted', '', span)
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
    if (name === 'p') {
      const fresh: Paragraph = { kind: 'paragraph', text: '', pieces: [], look: '', ...span }
      if (this.note) fresh.note = this.note
      this.paragraphs.push(fresh)
    } else if (name === 'r') this.runs.push({ look: '' })
    else if (name === 't') [this.textStart, this.text] = [span.start, '']
    else if (name === 'tbl') this.tables.push({ kind: 'table', rows: [], ...span })
    else if (name === 'tr') this.tables.at(-1)?.rows.push({ cells: [], ...span })
    else if (name === 'tc') this.cells.push({ blocks: [], columns: 1, ...span })
    else if (name === 'gridSpan') this.cells.at(-1)!.columns = Math.min(Number(value) || 1, 100)
    else if (name === 'footnote' || name === 'endnote') this.note = `${name} ${attribute('w:id')}`
    else if (name === 'br') this.breakStart = span.start
    else if (name === 'instrText') this.isInstruction = true
    else if (name === 'fldChar') this.turnField(attribute('w:fldCharType'))
    else if (name === 'fldSimple') this.fields.push(fieldOf(attribute('w:instr') ?? ''))
    else if (name === 'rPr' || name === 'endParaRPr') this.lookStart = span.start
    else if (name === 'sdt') this.bounds.push({ reason: paragraph ? '表单控件' : '' })
    else if (name === 'ins' || name === 'moveTo') this.bounds.push({ reason: '修订标记' })
    else if (name === 'oMath') this.bounds.push({ reason: '公式', isFixed: true })
    else if (name === 'showingPlcHdr') this.changeBound({ placeholder: span })
    else if (name === 'dataBinding') this.changeBound({ reason: '与文档属性相连的控件', isFixed: true })
    else if (name === 'lock' && /content/i.test(value ?? ''))
      this.changeBound({ reason: '锁定的表单控件', isFixed: true })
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
    if (name === 'r') this.runs.pop()
    else if (name === 't') this.closeText(span)
    else if (name === 'rPr') {
      const look = this.xml.slice(this.lookStart, span.end)
      if (isInRun) this.runs.at(-1)!.look = look
      else if (paragraph && paragraph.pieces.length === 0) paragraph.look = look
    } else if (name === 'endParaRPr' && paragraph) paragraph.look = this.xml.slice(this.lookStart, span.end)
    else if (name === 'tab' && isInRun)
      this.add('tab', '\t', span) // elsewhere it says where tabs stop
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
    else if (/^(?:sdt|ins|moveTo|oMath)$/.test(name)) this.bounds.pop()
    else if (name === 'p') this.closeParagraph(span)
    else if (name === 'tc') {
      const cell = this.cells.pop()!
      this.tables
        .at(-1)
        ?.rows.at(-1)
        ?.cells.push({ ...cell, end: span.end })
    } else if (name === 'tr') this.tables.at(-1)!.rows.at(-1)!.end = span.end
    else if (name === 'tbl') this.put({ ...this.tables.pop()!, end: span.end })
  }

  private closeText({ end }: Span): void {
    this.add('text', this.text, { start: this.textStart, end })
    this.textStart = -1
  }

  private closeParagraph({ end }: Span): void {
    const paragraph = this.paragraphs.pop()!
    const { pieces } = paragraph
    const isOfContents = ({ bound }: Piece) => bound?.reason === contents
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
    if (!kind) return // a shape
    const text = `[${kind}${title ? `：${title.replace(/[\s[\]|]+/g, ' ').trim()}` : ''}]`
    if (paragraph) this.add('mark', text, { start, end }, paragraph)
    else this.put({ kind: 'mark', text, start, end })
  }

  private turnField(type?: string): void {
    if (type === 'begin') this.fields.push({ reason: '', instruction: '' })
    else if (type === 'end') this.fields.pop()
    else if (type === 'separate' && this.fields.length > 0)
      this.fields.push(fieldOf(this.fields.pop()!.instruction))
  }

  private changeBound(change: Partial<Bound>): void {
    const bound = this.bounds.at(-1)
    if (bound) Object.assign(bound, change)
  }

  private add(kind: Piece['kind'], text: string, { start, end }: Span, to = this.paragraphs.at(-1)): void {
    const isBinding = ({ reason }: Bound) => Boolean(reason)
    const bound =
      this.fields.find(({ reason }) => reason === contents) ??
      this.fields.findLast(isBinding) ??
      this.bounds.findLast(isBinding)
    const look = this.runs.at(-1)?.look ?? ''
    to?.pieces.push({ kind, text, look, start, end, ...(bound && { bound }) })
  }

  private put(block: Block): void {
    ;(this.cells.at(-1)?.blocks ?? this.blocks).push(block)
  }
}

/** Word counts footnotes and endnotes apart. */
export function noteMark(note: string, notes: readonly string[]): string {
  const [kind = ''] = note.split(' ')
  const number = notes.filter((other) => other.startsWith(kind)).indexOf(note) + 1
  return `[^${kind === 'endnote' ? '尾注' : ''}${number}]`
}

const contents = '目录'

/** A link and a field to fill in hold a text that its writer may change. */
function fieldOf(instruction: string): Field {
  const kind = /^\s*(\w+)/.exec(instruction)?.[1]?.toUpperCase() ?? ''
  if (kind === 'HYPERLINK') return { instruction, reason: '' }
  if (kind === 'FORMTEXT') return { instruction, reason: '表单域' }
  if (kind === 'TOC') return { instruction, reason: contents, isFixed: true }
  return { instruction, reason: `自动更新的域（${kind}）`, isFixed: true }
}
