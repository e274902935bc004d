import { isBackMatterTitle, isFrontMatterTitle, plainTitle } from './headingTitles'
import type { DocxSection } from '../section'

/** What the model numbered itself as chapters; it is counted afresh. */
const chapterNumber = /^(?:第(?:[一二三四五六七八九十百]+|\d+)章\s*|\d{1,2}(?:\.\d+)*(?:\s|\.(?!\d))[\s.]*)/

/** The marks of clauses and official papers ("第三条", "二、", "（一）"), which texts refer to. */
const ownNumber =
  /^(?:第[一二三四五六七八九十百零〇\d]+[条节款编篇部]|[一二三四五六七八九十]+[、.．]|[（(][一二三四五六七八九十\d]+[)）]|\d{1,2}[、)）])/

/** Puts the references, and all that follows them, before an appendix. */
export function ensureBackMatterOrder(sections: DocxSection[]): DocxSection[] {
  const lastChapter = (title: string) =>
    sections.findLastIndex(
      (section) => isChapter(section) && plainTitle(section.text?.trim() ?? '') === title,
    )
  const references = lastChapter('参考文献')
  const appendix = lastChapter('附录')
  if (appendix < 0 || references < appendix) return sections
  return [
    ...sections.slice(0, appendix),
    ...sections.slice(references),
    ...sections.slice(appendix, references),
  ]
}

/** Numbers chapters and what is below them, unless the chapters carry marks of their own. */
export function ensureHeadingNumbering(sections: DocxSection[]): DocxSection[] {
  if (sections.some((section) => isChapter(section) && ownNumber.test(section.text?.trim() ?? '')))
    return sections
  const number = createNumbering()
  return sections.map((section) => {
    const text = section.text?.trim()
    if (section.type !== 'heading' || !text) return section
    const numbered = number(text, section.level || 1)
    return numbered === section.text ? section : { ...section, text: numbered }
  })
}

function isChapter({ type, level }: DocxSection): boolean {
  return type === 'heading' && (level || 1) === 1
}

function createNumbering() {
  const counts = [0, 0, 0, 0, 0, 0, 0]
  let chapter = 0
  let part: 'title' | 'front' | 'body' | 'back' = 'title'

  return (text: string, level: number): string => {
    const title = text.replace(chapterNumber, '') || text
    if (level > 1) {
      if (part === 'back') return title
      return part === 'body' && !ownNumber.test(text) ? `${countBelow(level)} ${title}` : text
    }
    if (part === 'title') {
      part = 'front'
      return title
    }
    if (part === 'back' || isBackMatterTitle(title)) {
      part = 'back'
      return title
    }
    if (part === 'front' && isFrontMatterTitle(title)) return title
    part = 'body'
    counts.fill(0)
    counts[0] = ++chapter
    return `第${chapter}章 ${title}`
  }

  function countBelow(level: number): string {
    counts[level - 2] ||= chapter
    counts[level - 1]! += 1
    counts.fill(0, level)
    return counts.slice(0, level).filter(Boolean).join('.')
  }
}
