import type { DrawDiagram } from '../diagrams/createDiagramPainter'
import { readPicture } from '../pictures/readPicture'
import { readPictures } from '../pictures/readPictures'
import { cleanTexts } from '../text/cleanTexts'
import { findSubstituteFonts } from './contents/findSubstituteFonts'
import { documentTraits } from './documentTraits'
import { fitTable } from './file/fitTable'
import type { WordDocument } from './file/packWordFile'
import { readSections, type DocxSection } from './section'
import { findTitleHeading } from './structure/findTitleHeading'
import { ensureBackMatterOrder, ensureHeadingNumbering } from './structure/headingNumbers'
import { mapRuns, runsIn } from './structure/blockRuns'
import { takeFootnotes } from './structure/takeFootnotes'
import { toBlocks, type Block } from './structure/toBlocks'
import { labelsOf, type Labels } from './labels'
import { wordFormat, type FormatOverrides, type WordFormat } from './wordFormat'

export type WordContent = {
  title: string
  sections: DocxSection[]
  author?: string
  docSubType?: string
  formatOverrides?: FormatOverrides
}

interface PictureSources {
  /**
   * Reads a picture from a URL, path or data URI, and returns it as a data URI in a format that Word supports.
   * Rejects if that fails.
   */
  readPicture?: (source: string) => Promise<string>
  drawDiagram?: DrawDiagram
}

interface PreparedDocument {
  /** The sections in their final order and numbering. */
  sections: DocxSection[]
  document: WordDocument
  /** Messages for the model about content that was changed or couldn't be written. */
  notes: string[]
}

/** Prepares a document for writing: orders and numbers its sections, reads its pictures and draws its diagrams. */
export async function prepareWordDocument(
  content: WordContent,
  sources: PictureSources = {},
): Promise<PreparedDocument> {
  const { title, author, docSubType, formatOverrides, sections: given } = cleanTexts(content)
  const read = readSections(given)
  const traits = documentTraits({ title, docSubType, sections: read })
  const { isEnglish, hasContents } = traits
  const ordered = ensureBackMatterOrder(read)
  const sections = hasContents ? ensureHeadingNumbering(ordered, { title, isEnglish }) : ordered
  const notes = ordered === read ? [] : ['「参考文献」及其后的内容已移到「附录」之前']

  const titleAt = findTitleHeading(sections, title)
  const { sections: shown, footnotes } = takeFootnotes(sections.filter((_, index) => index !== titleAt))
  const drawn = await Promise.all(
    shown.map((section) =>
      withDiagram(section, sources).catch((error: Error) => {
        notes.push(`Mermaid 图表未能绘制，已保留源码：${error.message}`)
        return section
      }),
    ),
  )
  const format = wordFormat(docSubType, formatOverrides, traits)
  const noted = toBlocks(drawn, isEnglish).map((block) =>
    mapRuns(block, (run) => (run.footnote ? { ...run, note: footnotes[run.footnote] } : run)),
  )
  const { missingImage } = labelsOf(isEnglish)
  const blocks = await withFormulas(await withPictures(noted, { ...sources, missingImage }, notes), notes)
  notes.push(...notesOnSplitTables(blocks, format))
  const fonts = hasContents ? await findSubstituteFonts([format.bodyFont, format.headingFont]) : []
  const isLetter = isEnglish && /letter$/i.test(title) && !hasContents // an English letter has no title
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

async function withDiagram(section: DocxSection, { drawDiagram }: PictureSources): Promise<DocxSection> {
  const { type, language, text = '' } = section
  if (type === 'code-block' && language === 'mermaid' && drawDiagram) {
    const { png, width } = await drawDiagram(text)
    const [, caption] = /^\s*%%(?!\{)\s*(\S.*)/.exec(text) ?? [] // models write the title of a diagram as a comment
    const imageData = `data:image/png;base64,${png.toString('base64')}`
    return { type: 'image', text: caption?.trim(), imageData, imageWidth: width }
  }
  return section
}

/** Embeds the pictures. Notes about missing pictures are put before all others. */
async function withPictures(
  blocks: Block[],
  { readPicture = readData, missingImage }: PictureSources & Pick<Labels, 'missingImage'>,
  notes: string[],
): Promise<Block[]> {
  const { pictures, missing } = await readPictures(blocks.flatMap(pictureSources), readPicture)
  notes.unshift(...missing)
  return blocks.map((block): Block => {
    if (block.type !== 'image')
      return mapRuns(block, ({ image, ...run }) => {
        if (!image) return run
        const picture = pictures.get(image)
        return picture ? { ...run, image: picture } : { ...run, text: missingImage(run.text) }
      })
    const source = pictures.get(block.source)
    const note = { text: missingImage(block.caption) }
    return source ? { ...block, source } : { type: 'paragraph', role: 'caption', runs: [note] }
  })
}

function pictureSources(block: Block): string[] {
  return block.type === 'image' ? [block.source] : runsIn(block).flatMap(({ image }) => image || [])
}

/**
 * Returns the sources of all pictures that writing these sections would read. Invalid sections have none, because they
 * are refused.
 */
export function picturesToRead(sections: DocxSection[]): string[] {
  try {
    return toBlocks(readSections(cleanTexts(sections))).flatMap(pictureSources)
  } catch {
    return []
  }
}

async function readData(source: string): Promise<string> {
  if (!source.startsWith('data:')) throw new Error('这里只能放入自带数据的图片')
  return readPicture(source, {})
}

/** Converts the formulas. One that is invalid is written as plain text. */
async function withFormulas(blocks: Block[], notes: string[]): Promise<Block[]> {
  if (!blocks.flatMap(runsIn).some((run) => run.formula)) return blocks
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

/** Returns a note for each table that is so wide that it is split. */
function notesOnSplitTables(blocks: Block[], format: WordFormat): string[] {
  return blocks.flatMap((block) => {
    if (block.type !== 'table') return []
    const { parts } = fitTable(block, format)
    return parts.length > 1 ? [`一个 ${block.columns} 列的表格过宽，已按列分成 ${parts.length} 个`] : []
  })
}
