/*
 * Derives the look of a heading level from the document's format, for both the Word heading styles
 * and the title of the table of contents. Sizes set by the format win over the defaults here. A
 * thesis has black headings, a centred first level and, where given, an exact line height.
 */
import {
  AlignmentType,
  LineRuleType,
  type IParagraphStylePropertiesOptions,
  type IRunStylePropertiesOptions,
} from 'docx'
import { fontOf, type WordFormat } from '../wordFormat'

/**
 * In half-points, from level 1 to 6, so 36 is 18 points.
 */
const sizes = [36, 32, 28, 24, 22, 20]
const colors = ['1B3A5C', '2C5282', '2D3748', '4A5568', '5A6577', '6B7A8F']

/** Returns the formatting of a heading level from 1 to 6. */
export function headingStyle(format: WordFormat, level: number) {
  // Levels count from 1 and the array from 0. If there is no value, no line height is set at all.
  const exactLine = format.isThesis ? format.headingLineSpacing?.[level - 1] : undefined
  const run: IRunStylePropertiesOptions = {
    font: fontOf(format, format.headingFont),
    size: format.headingSizes?.[level - 1] ?? sizes[level - 1],
    bold: /SimHei|黑体/.test(format.headingFont) && !format.isEnglish ? undefined : true, // SimHei is a bold font already
    color: format.isThesis ? '000000' : colors[level - 1],
  }
  const paragraph: IParagraphStylePropertiesOptions = {
    alignment: format.isThesis && level === 1 ? AlignmentType.CENTER : AlignmentType.LEFT,
    keepNext: true,
    keepLines: true,
    spacing: {
      ...(level <= 2 ? { before: 320, after: 140 } : { before: 200, after: 100 }),
      ...(exactLine && { line: exactLine, lineRule: LineRuleType.EXACT }),
    },
  }
  return { run, paragraph }
}
