/** The number that a heading begins with. */
export interface HeadingNumber {
  path: number[]
  /** Whether it says 第…章. Other numbers may be words, as in "12 月值班安排". */
  isChapter: boolean
  /** What follows it. */
  title: string
}

const digits = '零一二三四五六七八九'

/** The marks of clauses and official papers ("第三条", "二、", "（一）"), which texts refer to. */
const clauseMark =
  /^(?:第[一二三四五六七八九十百零〇\d]+[条节款编篇部]|[一二三四五六七八九十]+[、.．]|[（(][一二三四五六七八九十\d]+[)）]|\d{1,2}[、)）])/

/** What a number counts, rather than a title behind the number of a chapter. */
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

/** "十二" is 12, "一百零三" 103. */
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
