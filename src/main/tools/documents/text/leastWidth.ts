import { textWidth } from './textWidth'

/** An amount with its sign and unit, a size, a date, a number of a phone; else a word, or a Chinese character. */
const unbroken =
  /[¥￥$€£+\-−]?\d[\d,.:/×x*%‰\-–~]*(?: ?(?:[A-Za-z%℃°/²³]+|[\u4e00-\u9fff]{1,2}(?![\u4e00-\u9fff])))?|[^\s\u3000-\u9fff\uff00-\uffef]+|\S/gu

const shortText = 4.5
const shortNumber = 10
/** A column of sentences is read no narrower. */
const sentence = 14
const narrowestSentence = 6

/** How wide a column must be at least for a line of text, in Chinese characters: no number breaks, nor a short word. */
export function leastWidth(text: string): number {
  const width = textWidth(text)
  return width <= shortNumber && /\d/.test(text) ? width : leastTitleWidth(text)
}

/** The same for a column's title, which may take several lines. */
export function leastTitleWidth(text: string): number {
  const width = textWidth(text)
  if (width <= shortText) return width
  const parts = Math.max(...Array.from(text.matchAll(unbroken), ([part]) => textWidth(part)), 0)
  return Math.max(parts, width >= sentence ? narrowestSentence : 2)
}
