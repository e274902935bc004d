/** A range of cells. Columns and rows are numbered from 1. */
export interface CellRange {
  left: number
  top: number
  right: number
  bottom: number
}

export const lastColumn = 16_384
export const lastRow = 1_048_576

/** Returns the letters of a column: 1 is A, 27 is AA. */
export function colNumToLetter(column: number): string {
  let letters = ''
  for (let rest = column; rest > 0; rest = Math.floor((rest - 1) / 26))
    letters = String.fromCharCode(65 + ((rest - 1) % 26)) + letters
  return letters || 'A'
}

/** Returns the number of a column: A is 1, AA is 27. */
export function letterToColNum(letters: string): number {
  return Array.from(letters.toUpperCase()).reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0)
}

/** Parses an address such as "A1:G1", "B2", "A:C" or "2:5". */
export function parseRange(text: string): CellRange | undefined {
  const [, c1 = '', r1 = '', c2 = c1, r2 = r1] =
    /^\$?([A-Z]{0,3})\$?(\d{0,7})(?::\$?([A-Z]{0,3})\$?(\d{0,7}))?$/i.exec(text.trim()) ?? []
  if ((!c1 && !r1) || Boolean(c1) !== Boolean(c2) || Boolean(r1) !== Boolean(r2)) return undefined
  if (!text.includes(':') && (!c1 || !r1)) return undefined
  const columns = c1 ? [letterToColNum(c1), letterToColNum(c2)] : [1, lastColumn]
  const rows = r1 ? [Number(r1), Number(r2)] : [1, lastRow]
  const range = {
    left: Math.min(...columns),
    right: Math.max(...columns),
    top: Math.min(...rows),
    bottom: Math.max(...rows),
  }
  return range.top >= 1 && range.right <= lastColumn && range.bottom <= lastRow ? range : undefined
}

export function overlaps(a: CellRange, b: CellRange): boolean {
  return a.left <= b.right && b.left <= a.right && a.top <= b.bottom && b.top <= a.bottom
}

export function isOneCell({ left, top, right, bottom }: CellRange): boolean {
  return left === right && top === bottom
}
