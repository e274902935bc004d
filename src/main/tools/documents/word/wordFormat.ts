import type { IFontAttributesProperties } from 'docx'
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
  bodyFont: string
  englishFont: string
  headingFont: string
  bodySize: number
  lineSpacing: number
  firstLineIndent: number
  contentsDepth: number
}

type Font = string | IFontAttributesProperties

export function wordFormat(docSubType?: string, overrides: FormatOverrides = {}): WordFormat {
  const { contentsDepth, docxOverrides: defaults = {} } = getDocTypeStandard(docSubType)
  const bodyFont = overrides.bodyFont?.trim() || defaults.font || 'Microsoft YaHei'
  const bodySize = measure('bodySize', overrides, 2) ?? defaults.size ?? 22
  return {
    isThesis: docSubType === 'thesis',
    bodyFont,
    englishFont: defaults.englishFont ?? 'Times New Roman',
    headingFont: overrides.headingFont?.trim() || defaults.headingFont || bodyFont,
    bodySize,
    lineSpacing: measure('lineSpacing', overrides, 240) ?? defaults.lineSpacing ?? 360,
    firstLineIndent: measure('firstLineIndent', overrides, bodySize * 10) ?? defaults.firstLineIndent ?? 440,
    contentsDepth,
    pageMargins: defaults.pageMargins,
    headingSizes: defaults.headingSizes,
    headingLineSpacing: defaults.headingLineSpacing,
  }
}

/** Chinese fonts with serifs have poor Latin letters and digits, so those come from another one. */
const hasPoorLatin = /SimSun|FangSong|KaiTi|宋|楷/i

export function fontOf(format: WordFormat, chinese: string): Font {
  if (!format.isThesis && !hasPoorLatin.test(chinese)) return chinese
  const latin = format.englishFont
  return { ascii: latin, hAnsi: latin, cs: latin, eastAsia: chinese, hint: 'eastAsia' }
}

const pageWidth = 11906
const usualMargin = 1440

/** How wide a line of text can be, in twentieths of a point. */
export function pageTextWidth({ isThesis, pageMargins }: WordFormat): number {
  const { left, right } = (isThesis && pageMargins) || { left: usualMargin, right: usualMargin }
  return pageWidth - left - right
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
