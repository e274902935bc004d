/*
 * Checks when a replacement can be undone and what the confirmation says, using the real search
 * store with a stubbed host and mocked tabs. Each test puts its results straight into the store
 * instead of searching for them.
 */
import { expect, test, vi } from 'vitest'
import { useFolder } from '../folder/useFolder'
import { replaceInAllFiles, replaceInOneFile } from './replace'
import { useSearch } from './useSearch'

// These modules would import the whole code editor.
vi.mock('../tabs/autoSave', () => ({ isAutoSaveOn: () => false }))
vi.mock('../folder/hiddenFiles', () => ({ areHiddenShown: () => false }))
/**
 * Hoisted because `vi.mock` factories run before ordinary constants are set. Answering null
 * declines the question, so `replaceInAllFiles` stops there and needs no host method.
 */
const ask = vi.hoisted(() => vi.fn(async () => null))
vi.mock('../../controls/overlays/ask', () => ({ askToChoose: ask }))
vi.mock('../tabs/models', () => ({ unsavedTexts: () => [], onFileEdited: () => {} }))
vi.mock('../tabs/saveTab', () => ({ saveTab: async () => false }))
vi.mock('../tabs/useTabs', () => ({ tabAt: (path: string) => ({ isModified: path === '/w/typed.ts' }) }))

const options = { query: 'cart', matchCase: false, matchWholeWord: false, useRegex: false }
const hit = { path: '/w/a.ts', name: 'a.ts', line: 1, column: 1, content: 'cart', marks: [[0, 4]] }
const replaceInFile = vi.fn()
/**
 * Answers the search that follows every replacement.
 */
const searchFiles = async () => ({ hits: [hit] })
vi.stubGlobal('hostApi', { workspace: { replaceInFile, searchFiles } })

// For `typed.ts` the answer is undefined because its tab is modified and the mocked `saveTab`
// returns false, so the replacement ends before the host is asked.
test.each([
  ['a replacement', '/w/a.ts', { success: true, replaced: true }, true],
  ['a file without matches left', '/w/a.ts', { success: true, replaced: false }, false],
  ['a file that could not be saved first', '/w/typed.ts', undefined, false],
  ['a file that can’t be written', '/w/a.ts', { success: false, error: 'EACCES' }, false],
])('offers to undo only what was replaced: %s', async (_, path, answer, canUndo) => {
  useFolder.setState({ folder: { path: '/w', name: 'w' } })
  // Resets `canUndo`, which would otherwise carry over from the case before, as a failed
  // replacement doesn't write it.
  useSearch.setState({ ...useSearch.getInitialState(), query: 'cart' })
  useSearch.setState({ found: { hits: [{ ...hit, marks: [[0, 4]] }], options } })
  replaceInFile.mockResolvedValue(answer)
  await replaceInOneFile(path)
  expect(useSearch.getState()).toMatchObject({ canUndo, isReplacing: false })
})

test('the confirmation mentions files in node_modules', async () => {
  // The marks are left empty because only the number of files is checked, not that of the matches.
  const hits = ['/w/a.ts', '/w/node_modules/x/x.js'].map((path) => ({ ...hit, path, marks: [] }))
  useSearch.setState({ found: { hits, options } })
  await replaceInAllFiles()
  const message = expect.stringContaining('2 个文件（其中 1 个在 node_modules 里）')
  expect(ask).toHaveBeenCalledWith(expect.objectContaining({ message }))
})
