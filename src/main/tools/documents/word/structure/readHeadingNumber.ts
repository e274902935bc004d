/** The number at the beginning of a heading. */
export interface HeadingNumber {
  path: number[]
  /** Whether it has the form 第…章. Other numbers can belong to the text, as in "12 月值班安排". */
  isChapter: boolean
  /** The text after the number. */
  title: string
}

const digits = '零一二三四五六七八九'

/**
 * Matches the numbers of clauses and official documents, such as "第三条", "二、" and "（一）". They are kept, because texts
 * refer to them.
 */
const clauseMark =
  /^(?:第[一二三四五六七八九十百零〇\d]+[条节款编篇部]|[一二三四五六七八九十]+[、.．]|[（(][一二三四五六七八九十\d]+[)）]|\d{1,2}[、)）])/

/** Matches a unit after a number, which means that the number isn't a chapter number. */
const unit =
  /^(?:[倍%％℃元万亿升寸秒]|小时|分钟|公里|千克|个月|月(?![度饼报])|年(?![度终会报级])|天(?![气然])|日(?![常志程报])|个(?![人案体性])|项(?!目)|大(?!数据|纲|型|模型|会))/

export const hasClauseMark = (heading: string) => clauseMark.test(heading.trim())

export function readHeadingNumber(heading: string): HeadingNumber | undefined {
  const text = heading.trim()
  const [, chapter, chapterTitle] = /^第([一二三四五六七八九十百]+|\d{1,3})章\s*(.*)$/s.exec(text) ?? []
  if (chapter) return { path: [valueOf(chapter)], isChapter: true, title: chapterTitle! }
  const [, number, title] = /^(\d{1,2}(?:\.\d{1,2})*)(?:\s|\.(?!\d))[\s.]*(.+)$/s.exec(text) ?? []
  if (!number || unit.test(title!)) return undefined
  return { path: number.split('.').map(Number), isChapter: false, title: title! }
}

/** Parses a Chinese or Arabic number: "十二" is 12, "一百零三" is 103. */
function valueOf(number: string): number {
  if (/^\d/.test(number)) return Number(number)
  const [, hundreds = '', tens = '', ones = ''] = /^(?:(.?)百)?零?(?:(.?)十)?(.?)$/.exec(number) ?? []
  const digit = (character: string, left: string) => (character ? digits.indexOf(character) : left ? 1 : 0)
  return (
    100 * digit(hundreds, number.includes('百') ? '百' : '') +
    10 * digit(tens, number.includes('十') ? '十' : '') +
    digit(ones, '')
  )
}
