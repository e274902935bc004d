import { markdownTable } from './markdownTable'
import { readXml } from './readXml'

/** A paragraph as it stands in the file. */
export interface Paragraph {
  text: string
  style?: string
  /** Of the outline, from 0 on. */
  outlineLevel?: number
  list?: { id?: string; level?: number }
}

type Attributes = (name: string) => string | undefined

/** What was deleted or moved away, drawings that are repeated for older programs, and page numbers. */
const unseen = new Set(['w:del', 'w:moveFrom', 'mc:Fallback', 'a:fld'])

/**
 * The paragraphs and tables of an office document as Markdown. Word and PowerPoint name them alike. `write` makes of a
 * paragraph what its file says of it elsewhere: a heading, an item of a list.
 */
export function readBlocks(xml: string, write: (paragraph: Paragraph) => string): string[] {
  const reader = new BlockReader(write)
  let unseenDepth = 0
  for (const piece of readXml(xml)) {
    if (piece.kind !== 'text' && unseen.has(piece.name)) unseenDepth += piece.kind === 'open' ? 1 : -1
    if (unseenDepth > 0) continue
    if (piece.kind === 'text') reader.read(piece.text)
    else reader[piece.kind](piece.name.replace(/^[wam]:/, ''), piece.attribute)
  }
  return reader.blocks
}

class BlockReader {
  readonly blocks: string[] = []
  private readonly paragraphs: Paragraph[] = []
  private readonly tables: string[][][] = []
  private readonly cells: { blocks: string[]; columns: number }[] = []
  private isRun = false
  private isText = false

  constructor(private readonly write: (paragraph: Paragraph) => string) {}

  read(text: string): void {
    if (this.isText) this.say(text)
  }

  open(name: string, attribute: Attributes): void {
    const paragraph = this.paragraphs.at(-1)
    const value = attribute('w:val')
    if (name === 'p') this.paragraphs.push({ text: '' })
    else if (name === 'r') this.isRun = true
    else if (name === 't') this.isText = true
    else if (name === 'tab' && this.isRun)
      this.say('\t') // elsewhere it says where tabs stop
    else if (name === 'br' || name === 'cr') this.say('\n')
    else if (name === 'noBreakHyphen') this.say('-')
    else if (name === 'tbl') this.tables.push([])
    else if (name === 'tr') this.tables.at(-1)?.push([])
    else if (name === 'tc') this.cells.push({ blocks: [], columns: 1 })
    else if (name === 'gridSpan') this.cells.at(-1)!.columns = Math.min(Number(value) || 1, 100)
    else if (!paragraph) return
    else if (name === 'pStyle') paragraph.style = value
    else if (name === 'outlineLvl') paragraph.outlineLevel = Number(value)
    else if (name === 'ilvl') paragraph.list = { ...paragraph.list, level: Number(value) }
    else if (name === 'numId') paragraph.list = { ...paragraph.list, id: value }
  }

  close(name: string): void {
    if (name === 'r') this.isRun = false
    else if (name === 't') this.isText = false
    else if (name === 'p') this.add(this.write(this.paragraphs.pop() ?? { text: '' }))
    else if (name === 'tc') {
      const { blocks, columns } = this.cells.pop()!
      this.tables
        .at(-1)
        ?.at(-1)
        ?.push(blocks.join('\n'), ...new Array<string>(columns - 1).fill(''))
    } else if (name === 'tbl') {
      const rows = this.tables.pop() ?? []
      if (rows.flat().some(Boolean)) this.add(markdownTable(rows))
    }
  }

  private say(text: string): void {
    const paragraph = this.paragraphs.at(-1)
    if (paragraph) paragraph.text += text
  }

  private add(block: string): void {
    if (block.trim()) (this.cells.at(-1)?.blocks ?? this.blocks).push(block)
  }
}
