/*
 * Checks that segments begin below the open folder for a file in it, and at the root otherwise.
 */
import { expect, it } from 'vitest'
import { segmentsOf } from './segments'

// `/w/app2` begins with the text `/w/app` but isn't in that folder.
it.each([
  ['/w/app/src/ui/main.py', '/w/app', ['/w/app/src', '/w/app/src/ui', '/w/app/src/ui/main.py']],
  ['/w/app/a.py', '/w/app', ['/w/app/a.py']],
  ['/w/app2/a.py', '/w/app', ['/w', '/w/app2', '/w/app2/a.py']],
  ['C:\\代码\\src\\a.ts', 'C:\\代码', ['C:\\代码\\src', 'C:\\代码\\src\\a.ts']],
])('the segments of %s in the folder %s are %j', (path, folder, paths) => {
  const segments = segmentsOf(path, folder)
  expect(segments.map(({ path }) => path)).toEqual(paths)
  expect(segments.filter(({ isFile }) => isFile)).toEqual([segments.at(-1)])
})
