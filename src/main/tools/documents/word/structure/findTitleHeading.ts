/*
 * Decides whether the first section with content is the document's title rather than its first
 * chapter. A match with the given title settles it; otherwise numbers, known titles and the levels
 * of later headings do.
 */
import type { DocxSection } from '../section'
import { isBackMatterTitle, isFrontMatterTitle } from './headingTitles'
import { hasClauseMark, readHeadingNumber } from './readHeadingNumber'

/** Returns the index of the heading that is the title of the whole document, or -1 if there is none. */
export function findTitleHeading(sections: DocxSection[], title = ''): number {
  // Blank paragraphs before the title are skipped. If nothing else exists, the index is -1 and
  // `heading` is undefined.
  const first = sections.findIndex(({ type, text }) => type !== 'paragraph' || text?.trim())
  const heading = sections[first]
  if (heading?.type !== 'heading') return -1
  const text = heading.text ?? ''
  if (asKey(text) === asKey(title)) return first
  const isChapterOrPart =
    (heading.level || 1) > 1 ||
    readHeadingNumber(text) ||
    hasClauseMark(text) ||
    isFrontMatterTitle(text) ||
    isBackMatterTitle(text)
  if (isChapterOrPart) return -1
  const others = sections.slice(first + 1).filter(({ type }) => type === 'heading')
  const isFollowedByChapter = others[0] === sections[first + 1] && (others[0]?.level || 1) === 1
  const isAboveAll = others.every(({ level }) => (level || 1) > 1)
  // The length check is needed because both conditions are true for a heading with nothing after
  // it.
  return others.length > 0 && (isFollowedByChapter || isAboveAll) ? first : -1
}

function asKey(title: string): string {
  return title.replace(/[\s《》*]/g, '').toLowerCase()
}
