const heading = '审阅记录（不是正文，修改时不能引用）'

/** Adds the comments and tracked changes of a document, one line each, after its text. */
export const withReviews = (text: string, reviews: readonly string[]): string =>
  reviews.length > 0 ? `${text}\n\n${heading}\n${reviews.join('\n')}` : text

/** Returns the comments and tracked changes that `withReviews` has added to a text. */
export function reviewsIn(text: string): string[] {
  const start = text.lastIndexOf(`\n${heading}\n`)
  return start < 0 ? [] : text.slice(start + heading.length + 2).split('\n')
}

/** Says how many comments and tracked changes a text has if only the lines before `next` are shown. */
export function hiddenReviews(text: string, next: number): string {
  const count = reviewsIn(text).length
  const start = text.split('\n').length - count
  return count > 0 && next <= start ? `末尾还有 ${count} 条批注和修订，从第 ${start} 行起` : ''
}

export interface Comment {
  author?: string
  /** The commented text, cell or slide. */
  place?: string
  text: string
  isResolved?: boolean
}

export function describeComment({ author, place = '', text, isResolved }: Comment): string {
  const where = place && !place.startsWith('「') ? ` ${place}` : place
  return `${by(author)}批注${where}${isResolved ? '（已解决）' : ''}：${oneLine(text)}`
}

/** Returns an author's name, followed by a space, for the beginning of a line. */
export const by = (author = ''): string => (author.trim() ? `${oneLine(author)} ` : '')

/** Returns a text in quotation marks, shortened to `most` characters. */
export function quote(text: string, most = Infinity): string {
  const line = oneLine(text)
  return `「${line.length > most ? `${line.slice(0, most)}…` : line}」`
}

const oneLine = (text: string) => text.trim().replace(/\s+/g, ' ')
