import { expect, it } from 'vitest'
import { normalizeDiagramSource } from './diagramAttempts'

it.each([
  ['A[x)y]', 'A[x］y]'],
  ['A(x) --> B[f(x)]', 'A(x) --> B[f(x)]'],
  ['A[说"好"] --> B("好")', 'A[说 好 ] --> B("好")'],
  ['A <--> B\nC <|-- D', 'A <--> B\nC <|-- D'],
  ['A[甲<br/>乙<b>丙</b>] → “丁”…', 'A[甲\n乙丙] -> "丁"...'],
])('%s', (source, clean) => {
  expect(normalizeDiagramSource(source)).toBe(clean)
})
