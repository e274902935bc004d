import { textWidth } from './textWidth'

/**
 * Matches text that shouldn't be broken across lines: an amount with its sign and unit, a size, a date, a phone
 * number, a word, or a single Chinese character.
 */
const unbroken =
  /[¥￥$€£+\-−]?\d[\d,.:/×x*%‰\-–~]*(?: ?(?:[A-Za-z%℃°/²³]+|[\u4e00-\u9fff]{1,2}(?![\u4e00-\u9fff])))?|[^\s\u3000-\u9fff\uff00-\uffef]+|\S/gu

const shortTextWidth = 4.5
const shortNumberWidth = 10
/** Texts of this width count as sentences, which need a wider column. */
const sentenceWidth = 14
const minSentenceWidth = 6

/**
 * Returns the minimum width of a column for a line of text, in Chinese characters, so that numbers and short words
 * aren't broken.
 */
export function minTextWidth(text: string): number {
  const width = textWidth(text)
  return width <= shortNumberWidth && /\d/.test(text) ? width : minTitleWidth(text)
}

/** Returns the minimum width for a column's title, which may take several lines. */
export function minTitleWidth(text: string): number {
  const width = textWidth(text)
  if (width <= shortTextWidth) return width
  const parts = Math.max(...Array.from(text.matchAll(unbroken), ([part]) => textWidth(part)), 0)
  return Math.max(parts, width >= sentenceWidth ? minSentenceWidth : 2)
}
