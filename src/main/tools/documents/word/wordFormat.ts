import type { IFontAttributesProperties } from 'docx'
import type { DocumentForm } from './documentForm'
import { getDocTypeStandard, type WordDefaults } from './docSubTypes'

export interface FormatOverrides {
  bodyFont?: string
  bodySize?: number
  headingFont?: string
  lineSpacing?: number
  firstLineIndent?: number
}

/** How a whole document looks; see `WordDefaults` for the units. */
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
  /** Between paragraphs, which else show where they begin by their indent. */
  paragraphGap: number
  contentsDepth: number
}

type Font = string | IFontAttributesProperties
type Looks = WordDefaults & { paragraphGap?: number }

/** English texts part their paragraphs by gaps. */
const englishLooks: Looks = {
  font: 'Calibri',
  headingFont: 'Calibri',
  size: 22,
  lineSpacing: 276,
  firstLineIndent: 0,
  paragraphGap: 140,
}

/** Where the kind of document wants more than its standard says. */
const kindLooks: Record<string, Looks> = {
  resume: {
    size: 21,
    lineSpacing: 300,
    firstLineIndent: 0,
    paragraphGap: 40,
    headingSizes: [26, 22, 21, 21, 21, 21],
  },
}

/** In a text without title page and contents. */
const plainHeadingSizes = [30, 26, 24, 22, 22, 22]

export function wordFormat(
  docSubType = 'general',
  overrides: FormatOverrides = {},
  { isEnglish, hasContents }: DocumentForm = { isEnglish: false, hasContents: true },
): WordFormat {
  const { contentsDepth, docxOverrides } = getDocTypeStandard(docSubType)
  const isThesis = docSubType === 'thesis'
  const looks: Looks = {
    ...docxOverrides,
    ...(isEnglish && !isThesis && englishLooks),
    ...(Object.hasOwn(kindLooks, docSubType) && kindLooks[docSubType]),
  }
  const bodyFont = fontName(overrides.bodyFont) || looks.font || 'Microsoft YaHei'
  const bodySize = measure('bodySize', overrides, 2) ?? looks.size ?? 22
  return {
    isThesis,
    isEnglish,
    bodyFont,
    englishFont: looks.englishFont ?? 'Times New Roman',
    headingFont: fontName(overrides.headingFont) || looks.headingFont || bodyFont,
    bodySize,
    lineSpacing: measure('lineSpacing', overrides, 240) ?? looks.lineSpacing ?? 360,
    firstLineIndent: measure('firstLineIndent', overrides, bodySize * 10) ?? looks.firstLineIndent ?? 440,
    paragraphGap: looks.paragraphGap ?? 0,
    contentsDepth,
    pageMargins: looks.pageMargins,
    headingSizes: looks.headingSizes ?? (hasContents ? undefined : plainHeadingSizes),
    headingLineSpacing: looks.headingLineSpacing,
  }
}

const chineseFont = /[\u4e00-\u9fff]|Sim(?:Sun|Hei)|Song|Kai|Hei|DengXian|CJK|Source Han|PingFang/i
/** Office programs refuse a file with a longer name. */
const longestFontName = 31

/** Models give lists of fonts, as for a web page; Word takes one, and a Chinese text needs a Chinese one. */
function fontName(given = ''): string {
  const names = given.split(/[,，;；、]/).map((name) => name.replace(/["'“”]/g, '').trim())
  const name = names.find((one) => chineseFont.test(one)) ?? names.find(Boolean) ?? ''
  return name.slice(0, longestFontName).trim()
}

/** Chinese fonts with serifs have poor Latin letters and digits, so those come from another one. */
const hasPoorLatin = /SimSun|FangSong|KaiTi|宋|楷/i

export function fontOf(format: WordFormat, chinese: string): Font {
  if (!format.isThesis && !hasPoorLatin.test(chinese)) return chinese
  const latin = format.englishFont
  return { ascii: latin, hAnsi: latin, cs: latin, eastAsia: chinese, hint: 'eastAsia' }
}

/** An A4 page, in twentieths of a point. */
export const page = { width: 11906, height: 16838 }
const usualMargin = 1440

/** How wide a line of text can be, in twentieths of a point. */
export function pageTextWidth({ isThesis, pageMargins }: WordFormat, isLandscape = false): number {
  const { left, right } = (isThesis && pageMargins) || { left: usualMargin, right: usualMargin }
  return (isLandscape ? page.height : page.width) - left - right
}

/** The largest number that can only be meant in points, lines or characters. */
const largestPlain = { bodySize: 15, lineSpacing: 10, firstLineIndent: 10 }

/**
 * A measure of the model's as a whole number, as Word keeps it. Models give points, lines and characters too:
 * `plainUnit` is what one of those is worth.
 */
function measure(
  name: keyof typeof largestPlain,
  overrides: FormatOverrides,
  plainUnit: number,
): number | undefined {
  const value: unknown = overrides[name]
  if (value === undefined) return undefined
  if (typeof value !== 'number' || !(value >= 0 && value <= 3000))
    throw new Error(`formatOverrides.${name} 应为 0 到 3000 之间的数字，实际为 ${JSON.stringify(value)}`)
  return Math.round(value <= largestPlain[name] ? value * plainUnit : value)
}
