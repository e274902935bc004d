/*
 * Writes the blocks of a document as docx paragraphs and tables, grouped by page orientation. Each
 * block is first written on its own and marked with its orientation and whether it must stay with
 * the next block. Then joinPages uses these marks to pull headings and introductions onto the
 * landscape page of their table and merges neighbors of equal orientation. Fonts, sizes and
 * spacing come from the format, adjusted by the role of a paragraph and the zone it lies in.
 */
import {
  AlignmentType,
  BorderStyle,
  ExternalHyperlink,
  HeadingLevel,
  LineRuleType,
  Paragraph,
  type FileChild,
  type IParagraphOptions,
} from 'docx'
import type { InlineRun } from '../../text/textMarks'
import { textWidth } from '../../text/textWidth'
import { pageFlow, type Zone } from '../structure/pageFlow'
import type { Block, ListItem } from '../structure/toBlocks'
import { fontOf, type WordFormat } from '../wordFormat'
import { labelsOf } from '../labels'
import { codeParagraphs } from './codeParagraphs'
import { fitTable } from './fitTable'
import { formulaLine } from '../formula/formula'
import { headingStyle } from './headingStyle'
import { imageParagraphs } from './imageParagraphs'
import { tableChildren } from './tableChildren'
import { linkFormat, textRuns } from './textRuns'

const headingLevels = [
  HeadingLevel.HEADING_1,
  HeadingLevel.HEADING_2,
  HeadingLevel.HEADING_3,
  HeadingLevel.HEADING_4,
  HeadingLevel.HEADING_5,
  HeadingLevel.HEADING_6,
]

/** The indentation of each list level, in twentieths of a point. */
export const listIndent = 420

type ParagraphBlock = Extract<Block, { type: 'paragraph' }>

/** Consecutive content on pages of the same orientation. */
interface PageRun {
  isLandscape: boolean
  children: FileChild[]
}

interface Written extends PageRun {
  /** Whether the block has to stay on the same page as the next one. */
  keepsNext?: boolean
}

/**
 * Calls onBlock with the index of each block just before writing it, in document order. The result
 * is empty if there are no blocks.
 */
export function writeBlocks(
  blocks: Block[],
  format: WordFormat,
  onBlock: (index: number) => void = () => {},
): PageRun[] {
  // Has one place for each block, looked up by the same index below.
  const places = pageFlow(blocks)
  const written = blocks.map((block, index): Written => {
    onBlock(index)
    if (block.type === 'table') {
      const fit = fitTable(block, format)
      return { isLandscape: fit.isLandscape, children: tableChildren(block, fit, format) }
    }
    const keepsNext =
      block.type === 'heading' || (block.type === 'paragraph' && introduces(block, blocks[index + 1]))
    // Starts as portrait, but joinPages may still turn the block to landscape.
    return {
      isLandscape: false,
      keepsNext,
      children: writeBlock(block, format, { ...places[index]!, keepsNext }),
    }
  })
  return joinPages(written)
}

/**
 * Changes the orientation of the given entries in place before it merges them. Going backwards
 * lets the orientation pass through a chain: for a heading, a caption and a wide table, the
 * caption turns to landscape first, and then the heading follows the caption. Going forwards, the
 * heading would still see a portrait caption and be left on the page before.
 */
function joinPages(written: Written[]): PageRun[] {
  for (const [index, part] of [...written.entries()].toReversed())
    if (part.keepsNext && written[index + 1]?.isLandscape) part.isLandscape = true
  const runs: PageRun[] = []
  // For the first block there is no last run, so the comparison with undefined fails and a run is
  // started. Its children are copied, so that later pushes don't change the array of the written
  // block.
  for (const { isLandscape, children } of written) {
    if (runs.at(-1)?.isLandscape === isLandscape) runs.at(-1)!.children.push(...children)
    else runs.push({ isLandscape, children: [...children] })
  }
  return runs
}

/** Whether a paragraph introduces the next block. */
function introduces({ runs, role }: ParagraphBlock, next: Block | undefined): boolean {
  if (!next) return false
  const text = runs.map((run) => run.text).join('')
  // A colon at the end, full-width or not, introduces a block of any type. Without one, only a
  // caption or a text of at most 40 characters counts, and only before a table.
  if (/[：:]\s*$/.test(text)) return true
  return next.type === 'table' && (role === 'caption' || text.length <= 40)
}

interface Place {
  startsPage: boolean
  zone: Zone
  keepsNext: boolean
}

/**
 * Tables are excluded by the type, since writeBlocks handles them itself to learn their
 * orientation. A list gives one paragraph for each item.
 */
function writeBlock(block: Exclude<Block, { type: 'table' }>, format: WordFormat, place: Place): FileChild[] {
  switch (block.type) {
    case 'heading':
      return [writeHeading(block, format, place.startsPage)]
    case 'paragraph':
      return [writeParagraph(block, format, place)]
    case 'list':
      return block.items.map((item) => writeItem(item, format))
    case 'code':
      return codeParagraphs(block.code, block.language, labelsOf(format.isEnglish))
    case 'image':
      return imageParagraphs(block, format)
    case 'quote':
      return [
        new Paragraph({
          children: textRuns(block.runs, { italics: true, color: '555555' }),
          indent: { left: 432 },
          border: { left: { style: BorderStyle.SINGLE, size: 8, space: 8, color: '4A90D9' } },
          spacing: { before: 100, after: 100 },
        }),
      ]
    case 'divider':
      return [
        new Paragraph({
          border: { bottom: { style: BorderStyle.SINGLE, size: 1, space: 1, color: 'CCCCCC' } },
          spacing: { before: 120, after: 120 },
        }),
      ]
  }
}

function writeHeading(
  { level, runs }: Extract<Block, { type: 'heading' }>,
  format: WordFormat,
  startsPage: boolean,
): Paragraph {
  // The style is applied directly to the runs and the spacing, in addition to the heading level
  // that Word uses for its outline.
  const { run, paragraph } = headingStyle(format, level)
  return new Paragraph({
    heading: headingLevels[level - 1],
    pageBreakBefore: startsPage || undefined,
    children: textRuns(runs, run),
    spacing: paragraph.spacing,
  })
}

/**
 * Writes a paragraph in the look of its zone and role. The role's format is spread after the
 * defaults and replaces whole properties: a caption loses the usual line spacing along with the
 * gap, while a reference, which sets no spacing, keeps both.
 */
function writeParagraph({ runs, link, role }: ParagraphBlock, format: WordFormat, place: Place): Paragraph {
  const { size, chinese, spacing } = bodyText(format, place.zone)
  const look = { font: fontOf(format, chinese), size }
  // If the whole paragraph is a link, the links of its runs are dropped, as Word's hyperlinks
  // shouldn't be nested.
  const linked = () =>
    textRuns(
      runs.map((run) => ({ ...run, link: undefined })),
      { ...look, ...linkFormat },
    )
  const [first] = runs
  // A formula mixed with other runs goes through textRuns instead and is set inline.
  const isOnlyFormula = role === 'formula' && runs.length === 1
  return new Paragraph({
    alignment: format.isEnglish || hasLongWord(runs) ? AlignmentType.LEFT : AlignmentType.JUSTIFIED,
    indent: { firstLine: format.firstLineIndent },
    spacing: { ...spacing, after: format.paragraphGap },
    keepNext: place.keepsNext || undefined,
    ...(role && roleFormats[role]),
    children: link
      ? [new ExternalHyperlink({ link, children: linked() })]
      : isOnlyFormula
        ? [formulaLine(first!.text)]
        : textRuns(runs, role === 'caption' ? { ...look, size: Math.min(size, 21), bold: true } : look),
  })
}

/**
 * Whether the text contains a long word, such as a URL. Moved to the next line, it would leave the justified line
 * before it stretched.
 */
function hasLongWord(runs: InlineRun[]): boolean {
  // The range from ! to ~ holds the visible ASCII characters without the space, so 20 of them in a
  // row can't be several words. Chinese text doesn't match.
  return runs.some((run) => /[!-~]{20}/.test(run.text))
}

const hanging = 420

/**
 * An empty indent removes the first-line indent of the format. For a reference, left and hanging
 * are equal, so its first line starts at the margin and the others are indented.
 */
const roleFormats: Record<NonNullable<ParagraphBlock['role']>, IParagraphOptions> = {
  caption: { alignment: AlignmentType.CENTER, indent: {}, spacing: { before: 120, after: 80 } },
  formula: { alignment: AlignmentType.CENTER, indent: {}, spacing: { before: 120, after: 120 } },
  reference: { alignment: AlignmentType.LEFT, indent: { left: hanging, hanging } },
  address: { indent: {} },
  signature: { alignment: AlignmentType.RIGHT, indent: {} },
}

/**
 * Chooses size, Chinese font and line spacing. The zone matters only in a thesis. References must
 * be checked first, because the second condition holds for any zone that is set. An exact line of
 * 400 is 20 points, while an automatic one counts in 240ths, so 360 means one and a half lines.
 */
function bodyText(format: WordFormat, zone: Zone) {
  const usual = { line: format.lineSpacing, lineRule: LineRuleType.AUTO }
  if (format.isThesis && zone === 'references')
    return { size: 21, chinese: format.bodyFont, spacing: { line: 400, lineRule: LineRuleType.EXACT } }
  if (format.isThesis && zone)
    return { size: format.bodySize, chinese: 'KaiTi', spacing: { ...usual, line: 360 } }
  return { size: format.bodySize, chinese: format.bodyFont, spacing: usual }
}

function writeItem({ depth, mark, runs }: ListItem, format: WordFormat): Paragraph {
  const look = { font: fontOf(format, format.bodyFont), size: format.bodySize }
  const common: IParagraphOptions = {
    spacing: { after: 80, line: format.lineSpacing, lineRule: LineRuleType.AUTO },
  }
  // An item without a mark gets its bullet from Word, so the document must define a numbering
  // named "bullets" that covers this depth.
  if (!mark)
    return new Paragraph({
      ...common,
      numbering: { reference: 'bullets', level: depth },
      children: textRuns(runs, look),
    })
  // The mark is written as text with a tab, and the hanging indent grows with it so that the text
  // still lines up. A mark 2.1 ems wide at size 24 needs (2.1 + 0.4) * 24 * 10 = 600. At depth 1,
  // left is then 840 + 600 = 1440, and the mark starts at 840 however wide it is.
  const hanging = Math.max(listIndent, widthOf(mark, format.bodySize))
  return new Paragraph({
    ...common,
    indent: { left: listIndent * (depth + 1) + hanging, hanging },
    children: textRuns([{ text: `${mark}\t` }, ...runs], look),
  })
}

/** Estimates the width of a list mark with the space after it, in twentieths of a point. */
function widthOf(mark: string, halfPoints: number): number {
  return Math.ceil((textWidth(mark) + 0.4) * halfPoints * 10)
}
