import type { DrawDiagram } from '../diagrams/createDiagramPainter'
import { cleanTexts } from '../text/cleanTexts'
import { findStandIns } from './contents/findStandIns'
import { documentForm } from './documentForm'
import { fitTable } from './file/fitTable'
import type { WordDocument } from './file/packWordFile'
import { readSections, type DocxSection } from './section'
import { findTitleHeading } from './structure/findTitleHeading'
import { ensureBackMatterOrder, ensureHeadingNumbering } from './structure/headingNumbers'
import { mapRuns } from './structure/mapRuns'
import { takeFootnotes } from './structure/takeFootnotes'
import { toBlocks, type Block } from './structure/toBlocks'
import { wordFormat, type FormatOverrides, type WordFormat } from './wordFormat'

export type WordContent = {
  title: string
  sections: DocxSection[]
  author?: string
  docSubType?: string
  formatOverrides?: FormatOverrides
}

export interface PictureSources {
  /** Answers a picture on this machine as a data URI; throws with why it can't. */
  readPicture?: (path: string) => Promise<string>
  drawDiagram?: DrawDiagram
}

export interface PreparedDocument {
  /** In their final order and numbering. */
  sections: DocxSection[]
  document: WordDocument
  /** What is not as the model gave it. */
  notes: string[]
}

/** Brings a document's sections into their final order and numbering, ready to be written. */
export async function prepareWordDocument(
  content: WordContent,
  sources: PictureSources = {},
): Promise<PreparedDocument> {
  const { title, author, docSubType, formatOverrides, sections: given } = cleanTexts(content)
  const read = readSections(given)
  const form = documentForm({ title, docSubType, sections: read })
  const { isEnglish, hasContents } = form
  const ordered = ensureBackMatterOrder(read)
  const sections = hasContents ? ensureHeadingNumbering(ordered, { title, isEnglish }) : ordered
  const notes = ordered === read ? [] : ['「参考文献」及其后的内容已移到「附录」之前']

  const titleAt = findTitleHeading(sections, title)
  const { sections: shown, footnotes } = takeFootnotes(sections.filter((_, index) => index !== titleAt))
  const pictured = await Promise.all(
    shown.map(async (section) =>
      withPicture(section, sources).catch((error: Error) => {
        const problem = section.url ? `图片 ${section.url} 未放入文档` : 'Mermaid 图表未能绘制，已保留源码'
        notes.push(`${problem}：${error.message}`)
        return section
      }),
    ),
  )
  const format = wordFormat(docSubType, formatOverrides, form)
  const blocks = await withFormulas(
    toBlocks(pictured, isEnglish).map((block) =>
      mapRuns(block, (run) => (run.footnote ? { ...run, note: footnotes[run.footnote] } : run)),
    ),
    notes,
  )
  notes.push(...splitTables(blocks, format))
  const fonts = hasContents ? await findStandIns([format.bodyFont, format.headingFont]) : []
  const isLetter = isEnglish && /letter$/i.test(title) && !hasContents // its reader knows that it is one
  return {
    sections,
    document: {
      title: sections[titleAt]?.text?.replaceAll('**', '').trim() || title,
      showsTitle: !isLetter || titleAt >= 0,
      author,
      blocks,
      format,
      hasContents,
      fonts,
    },
    notes,
  }
}

async function withPicture(section: DocxSection, sources: PictureSources): Promise<DocxSection> {
  const { type, url = '', imageData, language, text = '' } = section
  const { readPicture, drawDiagram } = sources
  if (type === 'code-block' && language === 'mermaid' && drawDiagram) {
    const { png, width } = await drawDiagram(text)
    const [, caption] = /^\s*%%(?!\{)\s*(\S.*)/.exec(text) ?? [] // a diagram's title is written as a comment
    const imageData = `data:image/png;base64,${png.toString('base64')}`
    return { type: 'image', text: caption?.trim(), imageData, imageWidth: width }
  }
  const isFile = type === 'image' && !imageData && url && !/^(?:https?|data):/i.test(url)
  return isFile && readPicture ? { ...section, imageData: await readPicture(url) } : section
}

/** A formula that can't be read stays the text that it was. */
async function withFormulas(blocks: Block[], notes: string[]): Promise<Block[]> {
  if (!blocks.some(hasFormula)) return blocks
  const { toMathMl } = await import('./formula/toMathMl')
  return blocks.map((block) =>
    mapRuns(block, (run) => {
      if (!run.formula) return run
      try {
        return { ...run, mathMl: toMathMl(run.text) }
      } catch (error) {
        notes.push(`公式「${run.text.slice(0, 60)}」无法识别，已按原文写入：${(error as Error).message}`)
        return { ...run, formula: undefined, italic: true }
      }
    }),
  )
}

function hasFormula(block: Block): boolean {
  let isFound = false
  mapRuns(block, (run) => {
    isFound ||= run.formula === true
    return run
  })
  return isFound
}

function splitTables(blocks: Block[], format: WordFormat): string[] {
  return blocks.flatMap((block) => {
    const count = block.type === 'table' ? fitTable(block, format).parts.length : 1
    return count > 1
      ? [`一个 ${(block as { columns: number }).columns} 列的表格过宽，已按列分成 ${count} 个`]
      : []
  })
}
