/*
 * Checks isInFolder with mixed separators, trailing slashes, the root, a sibling sharing a prefix,
 * and an empty folder.
 */
import { expect, it } from 'vitest'
import { isInFolder } from './isInFolder'

it.each([
  ['/proj/a/报告.docx', '/proj/', true],
  ['/proj', '/proj', true],
  ['/proj2/a.docx', '/proj', false],
  ['C:\\work\\a.docx', 'C:/work', true],
  ['/a.docx', '/', true],
  ['/a.docx', '', false],
])('whether %s is in %s: %s', (path, folder, expected) => expect(isInFolder(path, folder)).toBe(expected))
