/*
 * Checks which shared folder is suggested for a set of file paths, and when none is because it
 * would be too general, missing or the program's own.
 */
import { expect, it } from 'vitest'
import { commonFolder, foldersOfFiles } from './foldersOfFiles'

it.each([
  ['/Users/u1/work/proj/out/a.md /Users/u1/work/proj/docs/b.md', '/Users/u1/work/proj'],
  ['/Users/u1/proj/out/a.md /Users/u1/proj/docs/b.md', undefined],
  ['/srv/shop/a.md /srv/shop/docs/b.md', '/srv/shop'],
  ['/srv/shop/a.md /srv/shop-old/b.md', '/srv'],
  ['/srv/a/Downloads/a.md', undefined],
  ['/srv/a.md /data/b.md', undefined],
  ['C:\\work\\team\\proj\\a.md C:\\work\\team\\proj\\b\\b.md', 'C:/work/team/proj'],
  ['C:\\work\\proj\\a.md', undefined],
  ['/srv/shop/.quorvel-output/task-1/a.docx', undefined],
  ['', undefined],
])('finds the common folder of %s: %s', (paths, folder) => {
  // An empty string splits into one empty path, which the filter removes, so that row tests an
  // empty list.
  expect(commonFolder(foldersOfFiles(paths.split(' ').filter(Boolean)))).toBe(folder)
})
