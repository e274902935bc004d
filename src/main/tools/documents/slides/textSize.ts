import { textWidth } from '../text/textWidth'

/** Slides measure lengths in inches and text in points. */
export const pointsPerInch = 72

/** The part of a line that is filled. The rest is left free, because fonts differ between computers. */
const usedWidth = 0.94

/** Estimates how many lines a text takes. Chinese characters are as wide as they are high. */
export function countLines(text: string, width: number, size: number): number {
  const room = (width * usedWidth * pointsPerInch) / size
  return text.split('\n').reduce((lines, line) => lines + Math.max(1, Math.ceil(textWidth(line) / room)), 0)
}

/** Returns the largest text size, up to the requested one, at which a text fits its box. */
export function fittingSize(text: string, box: { w: number; h: number }, wanted: number): number {
  for (let size = wanted; size > 10; size--)
    if (countLines(text, box.w - 0.2, size) * size * 1.25 <= box.h * pointsPerInch) return size
  return 10
}
