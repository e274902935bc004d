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

type Look = Omit<IRunOptions, 'text' | 'children' | 'break'>

interface Wishes {
  isHeader?: boolean
  /** Whether amounts and dates stay in one line. */
  keepsNumbers?: boolean
  /** Of pictures, in pixels. */
  mostWidth?: number
}

export const linkLook = { style: 'Hyperlink', color: '0563C1', underline: { type: 'single' } } as const
/** As wide as a picture within a text may be, where there is no narrower room. */
const usualWidth = 400

/** The runs in one look, with a line break for each line feed. */
export function textRuns(runs: InlineRun[], look: Look, wishes: Wishes = {}): ParagraphChild[] {
  const { isHeader, keepsNumbers, mostWidth = usualWidth } = wishes
  return runs.flatMap((run): ParagraphChild[] => {
    const { text, bold, italic, code, superscript, subscript, note, link, image } = run
    if (link) {
      const children = textRuns([{ ...run, link: undefined }], { ...look, ...linkLook }, wishes)
      return [new ExternalHyperlink({ link, children })]
    }
    if (image) return [pictureRun(image, { name: text, mostWidth })]
    if (run.formula) return [formula(text)]
    if (note) return [footnote(note, look)]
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

/** A hyphen and a blank end a line elsewhere, but not within a date or an amount. */
function withoutBreaks(text: string): (string | NoBreakHyphen)[] {
  return text
    .replace(/(?<=\d) (?=[A-Za-z%℃元年月日个天小分秒万亿件台套次人岁])/g, '\u00A0')
    .split(/(?<=\d)-(?=\d)/)
    .flatMap((part, index) => (index > 0 ? [new NoBreakHyphen(), part] : [part]))
}

function footnote(text: string, { font }: Look): FootnoteReferenceRun {
  return new FootnoteReferenceRun({
    children: [new Paragraph({ children: [new TextRun({ text: ` ${text}`, font, size: 18 })] })],
  })
}

const monospace = { ascii: codeFont, hAnsi: codeFont, cs: codeFont }

function chineseFont(font: IRunOptions['font']): string | undefined {
  if (typeof font === 'string') return font
  return font && 'eastAsia' in font ? font.eastAsia : undefined
}
