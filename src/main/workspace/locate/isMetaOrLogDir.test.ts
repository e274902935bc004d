import { expect, test } from 'vitest'
import { isMetaOrLogDir } from './isMetaOrLogDir'

test.each([
  ['/home/amy/.npm/_logs', true],
  ['/home/amy/shop/.rezazevar/backups', true],
  ['/home/amy/.rezazevar/skills/pdf/scripts', false],
  ['/home/amy/shop', false],
  ['', false],
])('work in %j has strayed from the project: %s', (path, expected) => {
  expect(isMetaOrLogDir(path)).toBe(expected)
})
