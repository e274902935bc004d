/*
 * Assembles a prepared document into a .docx file. The blocks are first written as sections of
 * portrait or landscape pages, then the title and the table of contents are put before them, and
 * finally everything is packed with the styles, bullets and footer. Page numbers for the contents
 * are calculated here unless the text is too long, in which case Word has to fill them in.
 */
import {
  AlignmentType,
  Document,
  Footer,
  LevelFormat,
  LineRuleType,
  Packer,
  PageNumber,
  PageOrientation,
  Paragraph,
  TableOfContents,
  TextRun,
  type ILevelsOptions,
  type IStylesOptions,
} from 'docx'
import type { Block } from '../structure/toBlocks'
import { listIndent, writeBlocks } from './writeBlocks'
import { contentsPages } from '../contents/contentsPages'
import { headingStyle } from './headingStyle'
import type { SubstituteFont } from '../contents/findSubstituteFonts'
import { fontOf, page, type WordFormat } from '../wordFormat'
import { labelsOf } from '../labels'

export interface WordDocument {
  title: string
  /** Whether the title is written above the text. English letters have none. */
  showsTitle: boolean
  /**
   * If missing or empty, there is no author line and the file's creator is a default name.
   */
  author?: string
  blocks: Block[]
  format: WordFormat
  /** Whether the document has a title page and a table of contents. */
  hasContents: boolean
  /**
   * Used only in calculating the page numbers of the contents.
   */
  fonts?: SubstituteFont[]
}

/** Creates the .docx file of a document. */
export async function packWordFile(
  document: WordDocument,
  onProgress: (text: string) => void = () => {},
): Promise<Buffer> {
  const { title, showsTitle, author, blocks, format, hasContents, fonts = [] } = document
  const count = blocks.length
  // Reports every fifth block and the last one: of 12 blocks, numbers 1, 6, 11 and 12.
  const body = writeBlocks(blocks, format, (index) => {
    if (index % 5 === 0 || index === count - 1) onProgress(`处理章节 ${index + 1}/${count}...`)
  })
  onProgress(`构建文档结构 (${count} 个章节)...`)
  const front = showsTitle ? titleLines({ title, author, format, isCover: hasContents }) : []
  // A table of contents gets a portrait section of its own, together with the title page.
  // Otherwise the title joins the first section if that is portrait. A landscape first section or
  // an empty body gets a new portrait section in front, so the title never lands on a landscape
  // page and the file has at least one section.
  if (hasContents) body.unshift({ isLandscape: false, children: [...front, ...tableOfContents(format)] })
  else if (body[0]?.isLandscape === false) body[0].children.unshift(...front)
  else body.unshift({ isLandscape: false, children: front })
  // If this is false although there are contents, updateFields makes Word fill in the numbers
  // instead.
  const hasPageNumbers = hasContents && canCalculatePages(blocks)
  // Only the first section defines a footer and a starting number. Word lets later sections
  // inherit the footer and continue the count, so a change to landscape does not restart the
  // numbering.
  const file = new Document({
    title,
    creator: author || 'Quorvel',
    description: `由 AI Agent 自动生成的文档: ${title}`,
    styles: documentStyles(format),
    numbering: { config: [{ reference: 'bullets', levels: bulletLevels }] },
    pageNumbers: hasPageNumbers ? await contentsPages(fonts, format) : undefined,
    features: { updateFields: hasContents && !hasPageNumbers }, // makes Word ask for confirmation when it opens the file
    sections: body.map(({ isLandscape, children }, index) => ({
      properties: {
        titlePage: (index === 0 && hasContents) || undefined, // hides the page number on the title page
        page: {
          size: { ...page, orientation: isLandscape ? PageOrientation.LANDSCAPE : PageOrientation.PORTRAIT },
          pageNumbers: index === 0 ? { start: 1 } : undefined,
          margin: format.isThesis ? format.pageMargins : undefined,
        },
      },
      footers: index === 0 ? { default: pageNumberFooter(format) } : undefined,
      children,
    })),
  })
  onProgress('打包 Word 文档...')
  return Packer.toBuffer(file)
}

const maxTextLength = 300_000
const maxParagraphLength = 20_000

/**
 * Whether page numbers can be calculated in reasonable time. That takes minutes for hundreds of pages, and hours for
 * a single paragraph of dozens of pages.
 */
function canCalculatePages(blocks: Block[]): boolean {
  // Lengths are in characters. A block with neither code nor runs counts as 0.
  const lengths = blocks.map((block) => {
    if (block.type === 'code') return block.code.length
    return 'runs' in block ? block.runs.reduce((sum, run) => sum + run.text.length, 0) : 0
  })
  // Code is exempt from the limit for paragraphs because each of its lines becomes a paragraph of
  // its own. A code block of 25,000 characters passes, while a text of that length does not. Both
  // count towards the total.
  const isShort = blocks.every(
    (block, index) => block.type === 'code' || lengths[index]! <= maxParagraphLength,
  )
  return isShort && lengths.reduce((sum, length) => sum + length, 0) <= maxTextLength
}

/**
 * Sets the body font and size as defaults of the document, so other text has to state only where
 * it differs. Sizes are in half-points.
 */
function documentStyles(format: WordFormat): IStylesOptions {
  const heading = (level: number) => headingStyle(format, level)
  return {
    default: {
      document: {
        run: {
          font: fontOf(format, format.bodyFont),
          size: format.bodySize,
          language: { value: 'en-US', eastAsia: 'zh-CN' },
        },
        paragraph: { spacing: { after: 0 } },
      },
      heading1: heading(1),
      heading2: heading(2),
      heading3: heading(3),
      heading4: heading(4),
      heading5: heading(5),
      heading6: heading(6),
    },
  }
}

/**
 * Word's lists have nine levels. The three signs repeat, so level 3 has the same one as level 0.
 * The text of level 0 starts at twice listIndent, with its bullet hanging one listIndent to the
 * left.
 */
const bulletLevels: ILevelsOptions[] = Array.from({ length: 9 }, (_, level) => ({
  level,
  format: LevelFormat.BULLET,
  text: ['•', '◦', '▪'][level % 3]!,
  style: { paragraph: { indent: { left: listIndent * (level + 2), hanging: listIndent } } },
}))

interface TitleLines {
  title: string
  author?: string
  format: WordFormat
  /** Whether the title has its own page. */
  isCover: boolean
}

/**
 * On a cover, 3600 twentieths of a point push the title 180 points down. The exact line of 28
 * points in a thesis leaves room for the title's 22 points. Line breaks in the title become
 * spaces.
 */
function titleLines({ title, author, format, isCover }: TitleLines): Paragraph[] {
  const { isThesis } = format
  const titleLine = new Paragraph({
    style: 'Title',
    alignment: AlignmentType.CENTER,
    spacing: {
      before: isCover ? 3600 : 0,
      after: 200,
      ...(isThesis && { line: 560, lineRule: LineRuleType.EXACT }),
    },
    children: [
      new TextRun({
        text: title.replaceAll('\n', ' '),
        bold: true,
        size: 44,
        font: fontOf(format, format.headingFont),
        color: isThesis ? '000000' : '1A1A2E',
      }),
    ],
  })
  if (!author) return [titleLine]
  const look = isThesis
    ? { size: 24, color: '000000', font: fontOf(format, format.bodyFont) }
    : { size: 22, color: '666666' }
  const authorLine = new Paragraph({
    alignment: AlignmentType.CENTER,
    spacing: { after: 400 },
    children: [new TextRun({ text: `${labelsOf(format.isEnglish).author}: ${author}`, ...look })],
  })
  return [titleLine, authorLine]
}

/**
 * The heading of the contents borrows the look of level 2 but not its style. With the style, the
 * field would list it as an entry, since it collects the heading styles from 1 to contentsDepth.
 * The page break before it ends the title page.
 */
function tableOfContents(format: WordFormat) {
  const { run } = headingStyle(format, 2)
  const { contents } = labelsOf(format.isEnglish)
  return [
    new Paragraph({
      pageBreakBefore: true,
      alignment: AlignmentType.CENTER,
      spacing: { after: 240 },
      children: [new TextRun({ ...run, text: contents, bold: true })],
    }),
    new TableOfContents(contents, {
      hyperlink: true,
      headingStyleRange: `1-${format.contentsDepth}`,
      beginDirty: false,
    }),
  ]
}

/**
 * Holds a field rather than a fixed number, so Word shows the current page's number on each page.
 */
function pageNumberFooter(format: WordFormat): Footer {
  const number = new TextRun({ children: [PageNumber.CURRENT], size: 20, font: format.englishFont })
  return new Footer({ children: [new Paragraph({ alignment: AlignmentType.CENTER, children: [number] })] })
}
