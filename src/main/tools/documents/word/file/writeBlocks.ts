import {
  AlignmentType,
  BorderStyle,
  ExternalHyperlink,
  HeadingLevel,
  LineRuleType,
  PageBreak,
  Paragraph,
  type FileChild,
  type IParagraphOptions,
} from 'docx'
import { textWidth } from '../../text/textWidth'
import type { Block, ListItem } from '../structure/toBlocks'
import { codeParagraphs } from './codeParagraphs'
import { headingStyle } from './headingStyle'
import { imageParagraphs } from './imageParagraphs'
import { pageFlow, type Zone } from '../structure/pageFlow'
import { tableChildren } from './tableChildren'
import { textRuns } from './textRuns'
import { fontOf, type WordFormat } from '../wordFormat'

const headingLevels = [
  HeadingLevel.HEADING_1,
  HeadingLevel.HEADING_2,
  HeadingLevel.HEADING_3,
  HeadingLevel.HEADING_4,
  HeadingLevel.HEADING_5,
  HeadingLevel.HEADING_6,
]

/** How far a list's text moves in with each level, in twentieths of a point. */
export const listIndent = 420

export function writeBlocks(
  blocks: Block[],
  format: WordFormat,
  onBlock: (index: number) => void = () => {},
): FileChild[] {
  const places = pageFlow(blocks)
  return blocks.flatMap((block, index) => {
    onBlock(index)
    const { startsPage, zone } = places[index]!
    const children = writeBlock(block, format, zone)
    return startsPage ? [pageBreak(), ...children] : children
  })
}

export function pageBreak(): Paragraph {
  return new Paragraph({ children: [new PageBreak()] })
}

function writeBlock(block: Block, format: WordFormat, zone: Zone): FileChild[] {
  switch (block.type) {
    case 'heading':
      return [writeHeading(block, format)]
    case 'paragraph':
      return [writeParagraph(block, format, zone)]
    case 'list':
      return block.items.map((item) => writeItem(item, format))
    case 'table':
      return tableChildren(block, format)
    case 'code':
      return codeParagraphs(block.code, block.language)
    case 'image':
      return imageParagraphs(block.source, block.caption)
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

function writeHeading({ level, runs }: Extract<Block, { type: 'heading' }>, format: WordFormat): Paragraph {
  const { run, paragraph } = headingStyle(format, level)
  return new Paragraph({
    heading: headingLevels[level - 1],
    children: textRuns(runs, run),
    spacing: paragraph.spacing,
  })
}

function writeParagraph(
  { runs, link }: Extract<Block, { type: 'paragraph' }>,
  format: WordFormat,
  zone: Zone,
): Paragraph {
  const { size, chinese, spacing } = bodyText(format, zone)
  const look = { font: fontOf(format, chinese), size }
  const linkLook = { ...look, style: 'Hyperlink', color: '0563C1', underline: { type: 'single' } } as const
  return new Paragraph({
    alignment: AlignmentType.JUSTIFIED,
    indent: { firstLine: format.firstLineIndent },
    spacing: { ...spacing, after: 0 },
    keepNext: runs.at(-1)?.text.trimEnd().endsWith('：') || undefined,
    children: link
      ? [new ExternalHyperlink({ link, children: textRuns(runs, linkLook) })]
      : textRuns(runs, look),
  })
}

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
  if (!mark)
    return new Paragraph({
      ...common,
      numbering: { reference: 'bullets', level: depth },
      children: textRuns(runs, look),
    })
  const hanging = Math.max(listIndent, widthOf(mark, format.bodySize))
  return new Paragraph({
    ...common,
    indent: { left: listIndent * (depth + 1) + hanging, hanging },
    children: textRuns([{ text: `${mark}\t` }, ...runs], look),
  })
}

/** About how wide a mark is with a gap behind it. */
function widthOf(mark: string, halfPoints: number): number {
  return Math.ceil((textWidth(mark) + 0.4) * halfPoints * 10)
}
