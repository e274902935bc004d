import { cleanTexts } from '../text/cleanTexts'
import { toBlocks } from './structure/toBlocks'
import { ensureBackMatterOrder, ensureHeadingNumbering } from './structure/headingNumbers'
import { readSections, type DocxSection } from './section'
import { findStandIns } from './contents/findStandIns'
import { wordFormat, type FormatOverrides } from './wordFormat'
import type { WordDocument } from './file/packWordFile'

export type WordContent = {
  title: string
  sections: DocxSection[]
  author?: string
  docSubType?: string
  formatOverrides?: FormatOverrides
}

/** Brings a document's sections into their final order and numbering, ready to be written. */
export async function prepareWordDocument(
  content: WordContent,
): Promise<{ sections: DocxSection[]; document: WordDocument }> {
  const { title, author, docSubType, formatOverrides, sections: given } = cleanTexts(content)
  const sections = ensureHeadingNumbering(ensureBackMatterOrder(readSections(given)))
  const format = wordFormat(docSubType, formatOverrides)
  const fonts = await findStandIns([format.bodyFont, format.headingFont])
  return { sections, document: { title, author, blocks: toBlocks(sections), format, fonts } }
}
