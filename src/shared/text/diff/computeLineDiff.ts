import { compareLines } from './compareLines'

/** One line of a comparison. Numbers begin at 1; 0 where the line is not in that text. */
export interface DiffLine {
  type: 'equal' | 'add' | 'del'
  prefix: ' ' | '+' | '-'
  content: string
  oldNo: number
  newNo: number
}

/** Every line of both texts, those that go before those that come. `linesBefore` are left out of both: they are the same. */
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
