/*
 * Tests when the store searches, with which options, and which answer it keeps. The stubbed host
 * records each request in `asked` and leaves it pending, so a test can answer in any order.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { SearchOptions, SearchResult } from '../../../../shared/hostApi/workspace'
import { useFolder } from '../folder/useFolder'
import { changeSearch, runWorkspaceSearch, useSearch } from './useSearch'

// These modules would import the whole code editor.
vi.mock('../tabs/autoSave', () => ({ isAutoSaveOn: () => false }))
vi.mock('../folder/hiddenFiles', () => ({ areHiddenShown: () => false }))
vi.mock('../tabs/models', () => ({ unsavedTexts: () => [], onFileEdited: () => {} }))
vi.mock('../tabs/saveTab', () => ({}))

const hits = (line: number): SearchResult => ({
  hits: [{ path: '/w/a.ts', name: 'a.ts', line, column: 1, content: 'x', marks: [[0, 1]] }],
})
const asked: { options: SearchOptions; answer(result: SearchResult): void }[] = []
const searchFiles = (_: string, options: SearchOptions) =>
  new Promise<SearchResult>((answer) => asked.push({ options, answer }))
vi.stubGlobal('hostApi', { workspace: { searchFiles } })

const found = () => useSearch.getState().found?.hits.map(({ line }) => line)

// The requests are cleared last, because changing the folder can itself start a search.
beforeEach(() => {
  useFolder.setState({ folder: { path: '/w', name: 'w' } })
  useSearch.setState(useSearch.getInitialState())
  asked.length = 0
})

// Each change restarts the pause, so four changes lead to one request with the last query.
// Patterns that are empty after trimming are dropped, which turns " , ," into an empty list.
test('searches once for fast typing, without surrounding spaces and empty patterns', async () => {
  for (const query of ['c', 'ca', ' cart ']) changeSearch({ query })
  changeSearch({ includePatterns: '**/src/** , *.md', excludePatterns: ' , ,' })
  await vi.waitFor(() => expect(asked).toHaveLength(1))
  expect(asked[0]!.options).toMatchObject({
    query: 'cart',
    includePatterns: ['**/src/**', '*.md'],
    excludePatterns: [],
  })
})

// Showing the replace field searches again at once, because the untrimmed query differs from the
// trimmed one. Nothing has to be awaited: with auto-save off, the host is asked synchronously.
test('searches exactly the typed text when it can be replaced', () => {
  useSearch.setState({ query: 'var ' })
  void runWorkspaceSearch()
  useSearch.setState({ isReplaceShown: true })
  expect(asked.map(({ options }) => options.query)).toEqual(['var', 'var '])
})

test('ignores late results of an earlier search, also after the query was cleared', async () => {
  useSearch.setState({ query: 'old' })
  const old = runWorkspaceSearch()
  useSearch.setState({ query: 'new' })
  const latest = runWorkspaceSearch()
  // The newer request is answered first, so the older answer arrives when its number is no longer
  // the newest.
  asked[1]!.answer(hits(2))
  await latest
  asked[0]!.answer(hits(1))
  await old
  expect(found()).toEqual([2])

  const late = runWorkspaceSearch()
  useSearch.setState({ query: '' })
  // A search with an empty query asks the host nothing but still takes a new number, which makes
  // the pending request outdated. That one is therefore still the third in `asked`.
  await runWorkspaceSearch()
  asked[2]!.answer(hits(3))
  await late
  expect(found()).toBeUndefined()
})

test('searches again when another folder is opened', async () => {
  useSearch.setState({ query: 'cart' })
  // The store subscribes to the folder and searches by itself when the path changes.
  useFolder.setState({ folder: { path: '/other', name: 'other' } })
  expect(asked).toHaveLength(1)
})
