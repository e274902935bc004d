/*
 * Checks both repairs of a diagram's source: cleaning away marks and tags, and quoting labels that
 * contain brackets.
 */
import { expect, it } from 'vitest'
import { normalizeDiagramSource, quoteDiagramLabels } from './diagramAttempts'

// In the first row the round bracket closes nothing while a square one is open, so it becomes a
// full-width bracket.
it.each([
  ['A[x)y]', 'A[x］y]'],
  ['A(x) --> B[f(x)]', 'A(x) --> B[f(x)]'],
  ['A[说"好"] --> B("好")', 'A[说 好 ] --> B("好")'],
  ['A <--> B\nC <|-- D', 'A <--> B\nC <|-- D'],
  ['A[甲<br/>乙<b>丙</b>] → “丁”…', 'A[甲\n乙丙] -> "丁"...'],
])('cleans the diagram source %s', (source, clean) => {
  expect(normalizeDiagramSource(source)).toBe(clean)
})

// Labels that are already quoted, or begin with a second bracket as in B([起点]), must stay as they
// are.
it.each([
  ['A[登录 (OAuth)] --> B[首页]', 'A["登录 (OAuth)"] --> B[首页]'],
  ['A{通过 (a[0])?} -->|是 (y)| B(说 (好) 的)', 'A{"通过 (a[0])?"} -->|"是 (y)"| B("说 (好) 的")'],
  ['A[["(x)"]] --> B([起点]) --> C["(y)"]', 'A[["(x)"]] --> B([起点]) --> C["(y)"]'],
])('quotes the labels with brackets in %s', (source, quoted) => {
  expect(quoteDiagramLabels(source)).toBe(quoted)
})
