/*
 * Turns a Word package into Markdown. `showWord` first reads the styles and the numbering, because
 * the prefix of a body paragraph depends on both, and then shows the body, headers, footers and
 * notes. It also returns the XML of these parts, which `readWord` reuses to describe tracked
 * changes and comments if no view is given.
 */
import JSZip from 'jszip'
import { ListNumbers } from './listNumbers'
import { noteMark, type Paragraph, readBlocks } from './readBlocks'
import type { DocumentView } from './readDocument'
import { readWordReviews } from './readWordReviews'
import { readXml } from './readXml'
import { withReviews } from './reviews'
import { type ShownBlock, showBlocks, textOfBlocks } from './shownLines'

/** The readable content of an office document, and the XML of its parts. */
export interface ShownDocument {
  blocks: ShownBlock[]
  parts: Map<string, string>
}

/** Returns the text of a Word file as Markdown. */
export async function readWord(bytes: Uint8Array, view?: DocumentView): Promise<string> {
  const file = await JSZip.loadAsync(bytes)
  const { blocks, parts } = await showWord(file)
  const text = textOfBlocks(blocks)
  if (view) return text
  const read = async (name: string) => (await file.file(name)?.async('string')) ?? ''
  const [comments, states] = await Promise.all(['word/comments.xml', 'word/commentsExtended.xml'].map(read))
  return withReviews(text, readWordReviews(parts.values(), comments!, states!))
}

export async function showWord(file: JSZip): Promise<ShownDocument> {
  const read = async (name: RegExp) => (await file.file(name)[0]?.async('string')) ?? ''
  const styles = readStyles(await read(/^word\/styles\.xml$/))
  const numbers = new ListNumbers(await read(/^word\/numbering\.xml$/))
  const prefixOf = ({ style = '', ...own }: Paragraph) => {
    // What the paragraph sets itself overrides its style. Without a level it counts as body text,
    // since 9 lies beyond the headings.
    const { outlineLevel = 9, list } = { ...formatOfStyle(style, styles), ...own }
    const number = list?.id && list.id !== '0' ? numbers.next(list) : ''
    const counted = number && `${number} `
    // Levels 0 to 5 become `#` to `######`. Other paragraphs get only their list number, indented
    // by two spaces for each list level, or no prefix at all.
    return outlineLevel < 6
      ? `${'#'.repeat(outlineLevel + 1)} ${counted}`
      : counted && '  '.repeat(list?.level ?? 0) + counted
  }
  const parts = new Map<string, string>()
  const notes: string[] = []
  const noteOf = ({ note = '' }: Paragraph) => `${noteMark(note, notes)}: `
  const show = async (name: RegExp, prefix: (paragraph: Paragraph) => string) => {
    const found = file.file(name).toSorted((a, b) => a.name.localeCompare(b.name))
    const shown = found.map(async (part) => {
      const xml = await part.async('string')
      parts.set(part.name, xml)
      return showBlocks(readBlocks(xml, notes), { part: part.name, prefixOf: prefix })
    })
    return (await Promise.all(shown)).flat()
  }
  // Each group is finished before the next one starts, so `parts` also receives the body first and
  // the notes last. `readWordReviews` goes through `parts` in that order, which decides the order
  // of the reviews.
  const blocks = [
    await show(/^word\/document\d*\.xml$/, prefixOf),
    await show(/^word\/header\d*\.xml$/, () => '页眉：'),
    await show(/^word\/footer\d*\.xml$/, () => '页脚：'),
    await show(/^word\/footnotes\.xml$/, noteOf),
    await show(/^word\/endnotes\.xml$/, noteOf),
  ]
  return { blocks: blocks.flat(), parts }
}

type StyleFormat = Pick<Paragraph, 'outlineLevel' | 'list'> & { basedOn?: string }

function readStyles(xml: string): Map<string, StyleFormat> {
  const styles = new Map<string, StyleFormat>()
  let look: StyleFormat = {}
  for (const piece of readXml(xml)) {
    if (piece.kind !== 'open') continue
    const { name, attribute } = piece
    const value = attribute('w:val')
    // The map and `look` share one object, so the elements that follow complete the entry.
    // Whatever stands before the first style goes into an object that is dropped.
    if (name === 'w:style') styles.set(attribute('w:styleId') ?? '', (look = {}))
    else if (name === 'w:basedOn') look.basedOn = value
    else if (name === 'w:outlineLvl') look.outlineLevel = Number(value)
    else if (name === 'w:numId') look.list = { ...look.list, id: value }
    else if (name === 'w:ilvl') look.list = { ...look.list, level: Number(value) }
    else if (name === 'w:name') look.outlineLevel = builtInLevel(value ?? '') ?? look.outlineLevel
  }
  return styles
}

/** Returns the outline level of Word's built-in heading styles, which are identified by their names. */
function builtInLevel(name: string): number | undefined {
  if (/^title$/i.test(name)) return 0
  // "heading 1" gives 0, the same level as a title. "heading 7" gives 6, which `showWord` no
  // longer marks as a heading.
  const level = /^heading (\d)$/i.exec(name)?.[1]
  return level ? Number(level) - 1 : undefined
}

/** Returns the formatting of a style, including what it inherits from the styles that it is based on. */
function formatOfStyle(style: string, styles: Map<string, StyleFormat>, depth = 0): StyleFormat {
  const { basedOn, ...look } = styles.get(style) ?? {}
  // The depth ends the recursion if styles are based on each other in a circle. What the style
  // sets itself comes last and therefore wins.
  return basedOn && depth < 10 ? { ...formatOfStyle(basedOn, styles, depth + 1), ...look } : look
}
