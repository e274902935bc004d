import { compareLines } from './compareLines'

/** One line of a comparison. Line numbers begin at 1; a number is 0 when the line isn't in that text. */
export interface DiffLine {
  type: 'equal' | 'add' | 'del'
  prefix: ' ' | '+' | '-'
  content: string
  oldNo: number
  newNo: number
}

/**
 * Returns every line of both texts, deleted lines before added ones. `linesBefore` is the number of equal lines that
 * were cut off before both texts.
 */
export function computeLineDiff(
  before: readonly string[],
  after: readonly string[],
  linesBefore = 0,
): DiffLine[] {
  const lines: DiffLine[] = []
  let [at, newAt] = [0, 0]
  const add = (type: DiffLine['type'], prefix: DiffLine['prefix'], contents: readonly string[]) => {
    for (const content of contents) {
      const oldNo = type === 'add' ? 0 : linesBefore + ++at
      const newNo = type === 'del' ? 0 : linesBefore + ++newAt
      lines.push({ type, prefix, content, oldNo, newNo })
    }
  }
  for (const { from, to, newFrom, newTo } of compareLines(before, after)) {
    add('equal', ' ', before.slice(at, from))
    add('del', '-', before.slice(from, to))
    add('add', '+', after.slice(newFrom, newTo))
  }
  add('equal', ' ', before.slice(at))
  return lines
}
