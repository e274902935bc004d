/*
 * Turns a piece of code into Word paragraphs that together look like one framed box. The code is
 * highlighted into lines of runs, each line becomes a paragraph, and a label goes on top if there
 * is a language. The frame is drawn in pieces: every framed paragraph has the left and right
 * borders, the label adds the top and the last line the bottom. The pieces therefore have to stay
 * adjacent and share one indent.
 */
import { BorderStyle, Paragraph, ShadingType, TextRun, type IParagraphOptions } from 'docx'
import { highlightCode, type CodeRun } from '../code/highlightCode'
import type { Labels } from '../labels'
import { codeFont } from './textRuns'

const line = { style: BorderStyle.SINGLE, size: 1, space: 1, color: 'CCCCCC' }
const sides = { left: line, right: line }
const indent = { left: 432 }

/**
 * Returns a framed code block, with the language as its title and syntax highlighting if the language is supported.
 */
export function codeParagraphs(code: string, language: string, words: Labels): Paragraph[] {
  const lines = highlightCode(code, language)
  // A single line without a language gets neither a label nor the spacer paragraph at the end, so
  // it brings its own spacing after.
  if (lines.length === 1 && !language)
    return [codeLine(lines[0]!, { spacing: { before: 0, after: 100 }, border: { ...sides, bottom: line } })]
  const written = lines.map((runs, index) =>
    codeLine(runs, {
      spacing: { before: 0, after: 0 },
      border: index === lines.length - 1 ? { ...sides, bottom: line } : sides,
    }),
  )
  return [
    ...(language ? [label(language === 'mermaid' ? words.mermaid : language.toUpperCase())] : []),
    ...written,
    new Paragraph({ spacing: { after: 120 } }),
  ]
}

function codeLine(runs: CodeRun[], options: IParagraphOptions): Paragraph {
  // Also true for a line without runs. Such a line is written as one space, which drops any
  // indentation it had.
  const isEmpty = runs.every((run) => !run.text.trim())
  return new Paragraph({
    ...options,
    indent,
    run: { size: 18, font: codeFont }, // formats the paragraph mark, which also affects the line height
    shading: { type: ShadingType.CLEAR, color: 'auto', fill: 'F5F5F5' },
    children: (isEmpty ? [{ text: ' ' }] : runs).map(
      (run) => new TextRun({ ...run, text: run.text.replaceAll('\t', '    '), font: codeFont, size: 18 }),
    ),
  })
}

/**
 * keepNext holds the label on the page of the first code line; otherwise it could be left alone at
 * the bottom of a page.
 */
function label(text: string): Paragraph {
  return new Paragraph({
    keepNext: true,
    spacing: { before: 160, after: 0 },
    indent,
    shading: { type: ShadingType.CLEAR, color: 'auto', fill: 'F0F0F0' },
    border: { ...sides, top: line },
    children: [new TextRun({ text, bold: true, size: 16, color: '6A737D', font: codeFont })],
  })
}
