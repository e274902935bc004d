/*
 * Checks how moving a path changes the open tabs and the stored encodings. Before each test the
 * real tab store gets the same four tabs, while a map replaces the settings storage and isn't
 * emptied between tests.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { chooseEncoding } from './encodings'
import { updateTabPaths } from './updateTabPaths'
import { useTabs, type EditorTab } from './useTabs'

/**
 * Vitest moves `vi.mock` above the imports, so the map its factory uses has to be hoisted too.
 */
const storage = vi.hoisted(() => new Map<string, string>())
vi.mock('../../../storage/settingsDb', () => ({
  getSetting: (key: string) => storage.get(key) ?? null,
  setSetting: (key: string, value: string) => storage.set(key, value),
}))

/**
 * The id is the initial path and survives a move, so it shows which tab a result row came from.
 */
const tab = (path: string, isModified = false): EditorTab => {
  const name = path.split('/').at(-1)!
  return { id: path, path, name, language: 'plaintext', kind: 'text', isModified }
}
const tabs = () => useTabs.getState().tabs.map(({ id, path, name, language }) => [id, path, name, language])
beforeEach(() =>
  useTabs.setState({
    tabs: [tab('/w/a/x.txt'), tab('/w/ab/x.txt'), tab('/w/b/x.txt'), tab('/w/c.ts', true)],
  }),
)

// `/w/ab` begins with the same letters as `/w/a` but isn't inside it, so its tab must stay
// unchanged.
test('moving a folder updates its files’ tabs and closes those of replaced files', () => {
  updateTabPaths('/w/a', '/w/b')
  expect(tabs()).toEqual([
    ['/w/a/x.txt', '/w/b/x.txt', 'x.txt', 'plaintext'],
    ['/w/ab/x.txt', '/w/ab/x.txt', 'x.txt', 'plaintext'],
    ['/w/c.ts', '/w/c.ts', 'c.ts', 'plaintext'],
  ])
})

test('unsaved changes to a replaced file stay as an untitled text', () => {
  updateTabPaths('/w/b/x.txt', '/w/c.ts')
  expect(tabs().slice(2)).toEqual([
    ['/w/b/x.txt', '/w/c.ts', 'c.ts', 'typescript'],
    ['/w/c.ts', undefined, 'c.ts', 'plaintext'],
  ])
})

test('a file keeps its chosen encoding when its folder is moved', () => {
  chooseEncoding('/w/a/x.txt', 'Big5')
  updateTabPaths('/w/a', '/w/d')
  expect(JSON.parse(storage.get('editor.encodings')!)).toEqual({ '/w/d/x.txt': 'Big5' })
})
