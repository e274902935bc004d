/*
 * Converts inline runs to the docx elements that stand inside a paragraph. A run is checked for a
 * link, an image, a formula and a footnote, in this order, and becomes plain text runs only if it
 * has none of them. The caller's look is the base, to which the run's own marks are added.
 */
import {
  ExternalHyperlink,
  FootnoteReferenceRun,
  NoBreakHyphen,
  Paragraph,
  TextRun,
  type IRunOptions,
  type ParagraphChild,
} from 'docx'
import type { InlineRun } from '../../text/textMarks'
import { formula } from '../formula/formula'
import { pictureRun } from './imageParagraphs'

export const codeFont = 'Courier New'

type RunFormat = Omit<IRunOptions, 'text' | 'children' | 'break'>

interface TextOptions {
  isHeader?: boolean
  /** Whether to prevent line breaks within amounts and dates. */
  keepsNumbers?: boolean
  /** The maximum width of pictures, in pixels. */
  maxPictureWidth?: number
}

export const linkFormat = { style: 'Hyperlink', color: '0563C1', underline: { type: 'single' } } as const
/** The default maximum width of a picture within a text, in pixels. */
const defaultPictureWidth = 400

/** Converts runs to Word elements with common formatting. Line feeds become line breaks. */
export function textRuns(runs: InlineRun[], look: RunFormat, options: TextOptions = {}): ParagraphChild[] {
  const { isHeader, keepsNumbers, maxPictureWidth = defaultPictureWidth } = options
  return runs.flatMap((run): ParagraphChild[] => {
    const { text, bold, italic, code, superscript, subscript, note, link, image } = run
    if (link) {
      // The copy has no link, which ends the recursion after one step. The link format is spread
      // last, so its color and underline win over those of the look.
      const children = textRuns([{ ...run, link: undefined }], { ...look, ...linkFormat }, options)
      return [new ExternalHyperlink({ link, children })]
    }
    if (image) return [pictureRun(image, { name: text, maxWidth: maxPictureWidth })]
    if (run.formula) return [formula(text)]
    if (note) return [footnote(note, look)]
    // The text "a\nb" gives two text runs, the second of which starts with a break.
    return text.split('\n').map(
      (line, index) =>
        new TextRun({
          ...look,
          bold: bold || isHeader || look.bold,
          italics: italic || look.italics,
          superScript: superscript,
          subScript: subscript,
          ...(code && { font: { ...monospace, eastAsia: chineseFont(look.font) } }),
          ...(keepsNumbers ? { children: withoutBreaks(line) } : { text: line }),
          break: index > 0 ? 1 : undefined,
        }),
    )
  })
}

/** Replaces hyphens and spaces in dates and amounts with non-breaking ones. */
function withoutBreaks(text: string): (string | NoBreakHyphen)[] {
  // The lookarounds leave the digits in place: "2024-01-15" splits into 2024, 01 and 15 with a
  // NoBreakHyphen between them, and the space in "5 kg" becomes non-breaking. Hyphens between
  // letters stay as they are.
  return text
    .replace(/(?<=\d) (?=[A-Za-z%℃元年月日个天小分秒万亿件台套次人岁])/g, '\u00A0')
    .split(/(?<=\d)-(?=\d)/)
    .flatMap((part, index) => (index > 0 ? [new NoBreakHyphen(), part] : [part]))
}

/**
 * The size is 9 points, as docx counts in half-points. The space keeps the text off the mark
 * before it.
 */
function footnote(text: string, { font }: RunFormat): FootnoteReferenceRun {
  return new FootnoteReferenceRun({
    children: [new Paragraph({ children: [new TextRun({ text: ` ${text}`, font, size: 18 })] })],
  })
}

const monospace = { ascii: codeFont, hAnsi: codeFont, cs: codeFont }

/**
 * Finds the font for Chinese characters within code, which the monospace font leaves open. A plain
 * font name covers all scripts, so it is used as it is.
 */
function chineseFont(font: IRunOptions['font']): string | undefined {
  if (typeof font === 'string') return font
  return font && 'eastAsia' in font ? font.eastAsia : undefined
}
