import type { IFontAttributesProperties } from 'docx'
import type { DocumentTraits } from './documentTraits'
import { getDocTypeStandard, type WordDefaults } from './docSubTypes'

export interface FormatOverrides {
  bodyFont?: string
  bodySize?: number
  headingFont?: string
  lineSpacing?: number
  firstLineIndent?: number
}

/** The formatting of a whole document. See `WordDefaults` for the units. */
export interface WordFormat extends Pick<
  WordDefaults,
  'pageMargins' | 'headingSizes' | 'headingLineSpacing'
> {
  isThesis: boolean
  isEnglish: boolean
  bodyFont: string
  englishFont: string
  headingFont: string
  bodySize: number
  lineSpacing: number
  firstLineIndent: number
  /** The space between paragraphs. Without it, only the indent shows where a paragraph begins. */
  paragraphGap: number
  contentsDepth: number
}

type Font = string | IFontAttributesProperties
type FormatDefaults = WordDefaults & { paragraphGap?: number }

/** English texts separate paragraphs by space instead of an indent. */
const englishDefaults: FormatDefaults = {
  font: 'Calibri',
  headingFont: 'Calibri',
  size: 22,
  lineSpacing: 276,
  firstLineIndent: 0,
  paragraphGap: 140,
}

/** Formatting of document types whose standard doesn't define it. */
const defaultsByType: Record<string, FormatDefaults> = {
  resume: {
    size: 21,
    lineSpacing: 300,
    firstLineIndent: 0,
    paragraphGap: 40,
    headingSizes: [26, 22, 21, 21, 21, 21],
  },
}

/** The heading sizes of a text without a title page and table of contents. */
const plainHeadingSizes = [30, 26, 24, 22, 22, 22]

export function wordFormat(
  docSubType = 'general',
  overrides: FormatOverrides = {},
  { isEnglish, hasContents }: DocumentTraits = { isEnglish: false, hasContents: true },
): WordFormat {
  const { contentsDepth, docxOverrides } = getDocTypeStandard(docSubType)
  const isThesis = docSubType === 'thesis'
  const looks: FormatDefaults = {
    ...docxOverrides,
    ...(isEnglish && !isThesis && englishDefaults),
    ...(Object.hasOwn(defaultsByType, docSubType) && defaultsByType[docSubType]),
  }
  const bodyFont = fontName(overrides.bodyFont) || looks.font || 'Microsoft YaHei'
  const bodySize = convertMeasure('bodySize', overrides, 2) ?? looks.size ?? 22
  return {
    isThesis,
    isEnglish,
    bodyFont,
    englishFont: looks.englishFont ?? 'Times New Roman',
    headingFont: fontName(overrides.headingFont) || looks.headingFont || bodyFont,
    bodySize,
    lineSpacing: convertMeasure('lineSpacing', overrides, 240) ?? looks.lineSpacing ?? 360,
    firstLineIndent:
      convertMeasure('firstLineIndent', overrides, bodySize * 10) ?? looks.firstLineIndent ?? 440,
    paragraphGap: looks.paragraphGap ?? 0,
    contentsDepth,
    pageMargins: looks.pageMargins,
    headingSizes: looks.headingSizes ?? (hasContents ? undefined : plainHeadingSizes),
    headingLineSpacing: looks.headingLineSpacing,
  }
}

const chineseFont = /[\u4e00-\u9fff]|Sim(?:Sun|Hei)|Song|Kai|Hei|DengXian|CJK|Source Han|PingFang/i
/** Office programs reject files with longer font names. */
const maxFontNameLength = 31

/** Returns a single font name. Models give lists of fonts as for a web page; the first Chinese font is preferred. */
function fontName(given = ''): string {
  const names = given.split(/[,，;；、]/).map((name) => name.replace(/["'“”]/g, '').trim())
  const name = names.find((one) => chineseFont.test(one)) ?? names.find(Boolean) ?? ''
  return name.slice(0, maxFontNameLength).trim()
}

/** Chinese serif fonts, whose Latin letters and digits look poor. Another font is used for those. */
const hasPoorLatin = /SimSun|FangSong|KaiTi|宋|楷/i

export function fontOf(format: WordFormat, chinese: string): Font {
  if (!format.isThesis && !hasPoorLatin.test(chinese)) return chinese
  const latin = format.englishFont
  return { ascii: latin, hAnsi: latin, cs: latin, eastAsia: chinese, hint: 'eastAsia' }
}

/** The size of an A4 page, in twentieths of a point. */
export const page = { width: 11906, height: 16838 }
const defaultMargin = 1440

/** Returns the width of the text area, in twentieths of a point. */
export function pageTextWidth({ isThesis, pageMargins }: WordFormat, isLandscape = false): number {
  const { left, right } = (isThesis && pageMargins) || { left: defaultMargin, right: defaultMargin }
  return (isLandscape ? page.height : page.width) - left - right
}

/** Values up to these limits can only be in points, lines or characters. */
const maxPlainValues = { bodySize: 15, lineSpacing: 10, firstLineIndent: 10 }

/**
 * Converts a value given by the model to the unit that Word uses.
 * @param plainUnit the size of one point, line or character in Word's unit, for models that use those
 */
function convertMeasure(
  name: keyof typeof maxPlainValues,
  overrides: FormatOverrides,
  plainUnit: number,
): number | undefined {
  const value: unknown = overrides[name]
  if (value === undefined) return undefined
  if (typeof value !== 'number' || !(value >= 0 && value <= 3000))
    throw new Error(`formatOverrides.${name} 应为 0 到 3000 之间的数字，实际为 ${JSON.stringify(value)}`)
  return Math.round(value <= maxPlainValues[name] ? value * plainUnit : value)
}
