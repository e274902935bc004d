import { textWidth } from '../text/textWidth'

/** Inches and points, as slides are measured. */
export const pointsPerInch = 72

/** About how many lines a text takes. Chinese characters are as wide as they are high. */
export function countLines(text: string, width: number, size: number): number {
  const room = (width * pointsPerInch) / size
  return text.split('\n').reduce((lines, line) => lines + Math.max(1, Math.ceil(textWidth(line) / room)), 0)
}

/** The largest size, up to the wanted one, in which a text fits its box. */
export function fittingSize(text: string, box: { w: number; h: number }, wanted: number): number {
  for (let size = wanted; size > 10; size--)
    if (countLines(text, box.w - 0.2, size) * size * 1.25 <= box.h * pointsPerInch) return size
  return 10
}
