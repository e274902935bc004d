import type { InlineRun } from '../../text/textMarks'
import { TextRun, type IRunOptions } from 'docx'

export const codeFont = 'Courier New'

/** The runs in one look, with a line break for each line feed. */
export function textRuns(
  runs: InlineRun[],
  look: Omit<IRunOptions, 'text' | 'children' | 'break'>,
): TextRun[] {
  return runs.flatMap(({ text, bold, italic, code }) =>
    text.split('\n').map(
      (line, index) =>
        new TextRun({
          ...look,
          bold: bold || look.bold,
          italics: italic || look.italics,
          ...(code && { font: { ...monospace, eastAsia: chineseFont(look.font) } }),
          text: line,
          break: index > 0 ? 1 : undefined,
        }),
    ),
  )
}

const monospace = { ascii: codeFont, hAnsi: codeFont, cs: codeFont }

function chineseFont(font: IRunOptions['font']): string | undefined {
  if (typeof font === 'string') return font
  return font && 'eastAsia' in font ? font.eastAsia : undefined
}
