import type { DocxSection } from '../section'
import { findTitleHeading } from './findTitleHeading'
import { isBackMatterTitle, isFrontMatterTitle, plainTitle } from './headingTitles'
import { hasClauseMark, readHeadingNumber, type HeadingNumber } from './readHeadingNumber'

/** Moves the references and everything after them before the appendix. */
export function ensureBackMatterOrder(sections: DocxSection[]): DocxSection[] {
  const lastChapter = (title: string) =>
    sections.findLastIndex((section) => isChapter(section) && plainTitle(section.text ?? '') === title)
  const references = lastChapter('参考文献')
  const appendix = lastChapter('附录')
  if (appendix < 0 || references < appendix) return sections
  return [
    ...sections.slice(0, appendix),
    ...sections.slice(references),
    ...sections.slice(appendix, references),
  ]
}

/**
 * Numbers the chapters and their parts. Existing numbers stay, because the text may refer to them, or they may not be
 * chapter numbers, as in "1.5 倍工资". `title` is the title of the document, which a heading may repeat.
 */
export function ensureHeadingNumbering(
  sections: DocxSection[],
  { title, isEnglish = false }: { title?: string; isEnglish?: boolean } = {},
): DocxSection[] {
  const chapters = sections.filter(isChapter).map(({ text = '' }) => text)
  if (chapters.some(hasClauseMark) || areParts(chapters)) return sections
  const titleHeading = findTitleHeading(sections, title)
  const numbering = new Numbering(isEnglish)
  return sections.map((section, index) => {
    const text = section.text?.trim()
    if (section.type !== 'heading' || !text || index === titleHeading) return section
    const isContinued = (number: HeadingNumber) =>
      sections.slice(index + 1).some((next) => follows(next, number))
    const numbered = numbering.number(text, section.level || 1, isContinued)
    return numbered === section.text ? section : { ...section, text: numbered }
  })
}

/** Whether the headings are numbered like the parts of one chapter, as in an excerpt: "3.1", "3.2". */
function areParts(headings: readonly string[]): boolean {
  const numbers = headings.flatMap((heading) => readHeadingNumber(heading)?.path.join('.') ?? [])
  return numbers.some((number, at) => {
    const [, start, last] = /^(.+\.)(\d+)$/.exec(number) ?? []
    return start !== undefined && numbers[at + 1] === `${start}${Number(last) + 1}`
  })
}

function isChapter({ type, level }: DocxSection): boolean {
  return type === 'heading' && (level || 1) === 1
}

/** Whether a heading is the next chapter after the given number, or the first part of that chapter. */
function follows({ type, text = '' }: DocxSection, { path: [chapter = 0] }: HeadingNumber): boolean {
  const number = type === 'heading' ? readHeadingNumber(text)?.path.join('.') : undefined
  return number === `${chapter + 1}` || number === `${chapter}.1`
}

class Numbering {
  private part: 'front' | 'body' | 'back' = 'front'
  /** The number of the last heading. `levels` holds the heading level of each of its parts. */
  private path = [0]
  private levels = [1]

  constructor(private readonly isEnglish: boolean) {}

  /**
   * Returns a heading's text with its number.
   * @param goesOn returns whether later headings continue the numbering from a given number
   */
  number(text: string, level: number, goesOn: (number: HeadingNumber) => boolean): string {
    const own = readHeadingNumber(text)
    return level === 1 ? this.numberChapter(text, own, goesOn) : this.numberPart(text, level, own)
  }

  private numberChapter(
    text: string,
    own: HeadingNumber | undefined,
    goesOn: (number: HeadingNumber) => boolean,
  ): string {
    const next = this.path[0]! + 1
    const isFirst = next === 1
    const isCounted =
      own?.path.length === 1 && (own.isChapter || own.path[0] === next || (isFirst && goesOn(own)))
    const title = isCounted ? own.title : text
    if (this.part === 'front' && isFrontMatterTitle(title)) return title
    const chapter = isCounted ? own.path[0]! : next
    this.path = [chapter]
    this.levels = [1]
    if (this.part === 'back' || isBackMatterTitle(title)) {
      this.part = 'back'
      return title
    }
    this.part = 'body'
    if (own?.isChapter) return text
    if (!this.isEnglish) return `第${chapter}章 ${title}`
    return /^\d/.test(title) ? title : `${chapter} ${title}`
  }

  private numberPart(text: string, level: number, own: HeadingNumber | undefined): string {
    if (this.part === 'front') return text
    let last = 0
    while (this.levels.length > 1 && this.levels.at(-1)! >= level) {
      last = this.path.pop()!
      this.levels.pop()
    }
    const isSibling = own?.path.length === this.path.length + 1 && own.path[0] === this.path[0]
    this.path.push(isSibling ? own.path.at(-1)! : last + 1)
    this.levels.push(level)
    const number = this.path.join('.')
    if (this.part === 'back') return own?.path.join('.') === number ? own.title : text
    return /^\d/.test(text) || hasClauseMark(text) ? text : `${number} ${text}`
  }
}
