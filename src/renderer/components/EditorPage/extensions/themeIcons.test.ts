/*
 * Checks which picture id is chosen for a name, with one table row for each rule of precedence.
 */
import { expect, test, vi } from 'vitest'
import { pictureFor } from './themeIcons'

// The choice itself needs nothing from this module, so an empty one is enough.
vi.mock('./enabled', () => ({}))

const theme = {
  pictures: {},
  fileNames: { 'package.json': 'npm' },
  fileExtensions: { ts: 'ts', 'd.ts': 'types', makefile: 'make' },
  languageIds: { python: 'python' },
  folderNames: { src: 'source' },
  folderNamesExpanded: { src: 'open source' },
  file: 'file',
  folder: 'folder',
  folderExpanded: 'open folder',
}

test.each([
  ['package.json', 'npm'],
  ['Package.json', 'npm'],
  ['a.ts', 'ts'],
  ['a.D.TS', 'types'],
  ['Makefile', 'make'],
  ['a.py', 'python'],
  ['a.unknown', 'file'],
  ['src/', 'source'],
  ['src/ open', 'open source'],
  ['docs/', 'folder'],
  ['docs/ open', 'open folder'],
])('%s has the picture "%s"', (entry, picture) => {
  // "src/ open" gives "src" and " open"; "a.ts" has no slash, so it counts as a closed file.
  const [name = '', isOpen] = entry.split('/')
  expect(pictureFor({ name, isFolder: entry.includes('/'), isOpen: isOpen === ' open' }, theme)).toBe(picture)
})
