/*
 * Runs the path functions on POSIX and Windows paths, with each table row checked both joined and
 * split.
 */
import { expect, it } from 'vitest'
import { isWithin, parentOf, pathFrom, pathIn } from './paths'

it.each([
  ['/w/app', 'a.txt', '/w/app/a.txt'],
  ['/', 'w', '/w'],
  ['/w', 'a\\b', '/w/a\\b'],
  ['C:\\w', 'a.txt', 'C:\\w\\a.txt'],
  ['C:\\', 'w', 'C:\\w'],
])('joins and splits paths in %s', (folder, name, path) => {
  expect(pathIn(folder, name)).toBe(path)
  expect(parentOf(path)).toBe(folder)
  expect(pathFrom(folder, path)).toBe(name)
})

it('doesn’t confuse folders whose names start alike', () => {
  // The folder is compared as "/w/app/", separator included, and "/w/app2/a" doesn't start with
  // that.
  expect(isWithin('/w/app', '/w/app2/a')).toBe(false)
  expect(pathFrom('/w/app', '/w/app2/a')).toBeNull()
  expect(pathFrom('/w/app', '/w/app')).toBe('')
})
