/*
 * Checks the labels for placeholder arguments; nine dots exceed the first pattern's limit of eight
 * and match the second.
 */
import { expect, it } from 'vitest'
import { detectPlaceholderArg } from './detectPlaceholderArg'

it.each([
  ['...', '仅由点号/省略号构成（如 "..."）："..."'],
  [' TODO ', '占位词："TODO"'],
  ['.........', '占位词："........."'],
  ['N/A', '空值字面量："N/A"'],
  ['  ', '为空'],
  ['npm run dev', null],
  ['略'.repeat(81), null],
  [undefined, null],
])('judges the argument %j', (value, label) => {
  expect(detectPlaceholderArg(value)).toBe(label)
})
