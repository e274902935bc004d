import {
  AlignmentType,
  LineRuleType,
  type IParagraphStylePropertiesOptions,
  type IRunStylePropertiesOptions,
} from 'docx'
import { fontOf, type WordFormat } from '../wordFormat'

const sizes = [36, 32, 28, 24, 22, 20]
const colors = ['1B3A5C', '2C5282', '2D3748', '4A5568', '5A6577', '6B7A8F']

/** The look of a heading level, 1 to 6: of the style and of each heading in it. */
export function headingStyle(format: WordFormat, level: number) {
  const exactLine = format.isThesis ? format.headingLineSpacing?.[level - 1] : undefined
  const run: IRunStylePropertiesOptions = {
    font: fontOf(format, format.headingFont),
    size: format.headingSizes?.[level - 1] ?? sizes[level - 1],
    bold: /SimHei|黑体/.test(format.headingFont) && !format.isEnglish ? undefined : true, // that one is bold by itself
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
