/*
 * Checks where the changes between two texts start, and that applying them to the first text
 * yields the second.
 */
import { expect, test } from 'vitest'
import { changesBetween } from './changesBetween'

test.each([
  ['', '', []],
  ['a\nb\nc\nd\n', 'a1\nb\nc\nd2\n', [1, 7]],
  ['let a\nlet b\nlet c\n', 'let a;\nlet b;\nlet c;\n', [5, 11, 17]],
  ['a\nb\n', 'x\na\nb\n', [0]],
  ['a\nb\nc\n', 'a\nc\n', [2]],
  ['a\r\nb\r\n', 'a\r\nb\r\nc', [6]],
  ['x', 'x\ny', [1]],
  ['x\ny', 'x', [1]],
  ['甲😀\n乙', '甲😁\n乙\n丙\n', [1, 5]],
  ['a\nb', 'c\nd\ne\nf', [0, 2]],
])('%j becomes %j by changes at %j', (before, after, places) => {
  const changes = changesBetween(before, after)
  expect(changes.map(({ start }) => start)).toEqual(places)
  // Applied from last to first, because the offsets refer to the old text and earlier replacements
  // would shift later ones.
  const changed = changes.reduceRight(
    (text, { start, end, text: put }) => text.slice(0, start) + put + text.slice(end),
    before,
  )
  expect(changed).toBe(after)
})
