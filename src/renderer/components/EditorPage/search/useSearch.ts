import { create } from 'zustand'
import type { SearchHit, SearchOptions, SearchResult } from '../../../../shared/hostApi/workspace'
import { messageOf } from '../../../../shared/result'
import { areHiddenShown } from '../folder/hiddenFiles'
import { onFilesChanged } from '../folder/fileChanges'
import { pathFrom, pathIn } from '../../../fileTypes/paths'
import { folderPath, useFolder } from '../folder/useFolder'
import { isAutoSaveOn } from '../tabs/autoSave'
import { onFileEdited, unsavedTexts } from '../tabs/models'
import { saveSilently } from '../tabs/saveTab'

const PAUSE_MS = 200
/** If more files have changed, the whole folder is searched again. */
const MAX_REFRESHED = 500

export interface Found extends SearchResult {
  /** The options of this search. A replacement uses the same ones. */
  options: SearchOptions
}

export interface SearchSettings {
  query: string
  matchCase: boolean
  matchWholeWord: boolean
  useRegex: boolean
  /** File patterns, separated by commas. */
  includePatterns: string
  excludePatterns: string
}

interface Search extends SearchSettings {
  replaceText: string
  isReplaceShown: boolean
  /** Undefined while the query is empty. */
  found?: Found
  isSearching: boolean
  isReplacing: boolean
  /** Whether there is a replacement to undo. */
  canUndo: boolean
  /** Paths of the files whose matches are hidden. */
  collapsed: ReadonlySet<string>
  /** Incremented to focus the query field. */
  focusRequests: number
}

/** The search in the open folder. It is kept while the side bar shows another view. */
export const useSearch = create<Search>()(() => ({
  query: '',
  matchCase: false,
  matchWholeWord: false,
  useRegex: false,
  includePatterns: '',
  excludePatterns: '',
  replaceText: '',
  isReplaceShown: false,
  isSearching: false,
  isReplacing: false,
  canUndo: false,
  collapsed: new Set(),
  focusRequests: 0,
}))

let newest = 0
let pause: ReturnType<typeof setTimeout> | undefined

/** Changes the search settings, and searches after a pause in typing. */
export function changeSearch(change: Partial<SearchSettings>): void {
  useSearch.setState(change)
  clearTimeout(pause)
  pause = setTimeout(() => void runWorkspaceSearch(), PAUSE_MS)
}

/** Searches the open folder. Results of earlier searches that arrive late are ignored. */
export async function runWorkspaceSearch(): Promise<void> {
  clearTimeout(pause)
  const requestId = ++newest
  const folder = folderPath()
  const search = useSearch.getState()
  const options = searchOptions(search)
  if (!folder || !options.query)
    return useSearch.setState({ found: search.query ? { hits: [], options } : undefined, isSearching: false })
  useSearch.setState({ isSearching: true })
  if (isAutoSaveOn()) await saveSilently()
  const result = await hostApi.workspace
    .searchFiles(folder, { ...options, unsaved: unsavedTexts() })
    .catch((error): SearchResult => ({ hits: [], incomplete: messageOf(error) }))
  if (requestId === newest)
    useSearch.setState({ found: { ...result, options }, isSearching: false, collapsed: new Set() })
}

useFolder.subscribe(({ folder }, before) => {
  if (folder?.path === before.folder?.path) return
  useSearch.setState({ canUndo: false })
  void runWorkspaceSearch()
})

// Showing the replace field can change which text is searched.
useSearch.subscribe(({ query, isReplaceShown }, before) => {
  if (isReplaceShown !== before.isReplaceShown && query !== query.trim()) void runWorkspaceSearch()
})

/** Search changed files again, so that the matches' positions stay right. */
onFilesChanged((changed, createdOrRemoved) => void searchAgain(changed, createdOrRemoved))

const edited = new Set<string>()
let editPause: ReturnType<typeof setTimeout> | undefined

/** Search files again while the user edits them, because their matches move before they are saved. */
onFileEdited((path) => {
  const name = pathFrom(folderPath() ?? '', path)
  if (!name || !useSearch.getState().found) return
  edited.add(name)
  clearTimeout(editPause)
  editPause = setTimeout(() => {
    void searchAgain(new Set(edited), new Set())
    edited.clear()
  }, PAUSE_MS)
})

async function searchAgain(changed: Set<string>, createdOrRemoved: Set<string>): Promise<void> {
  const { found, isSearching } = useSearch.getState()
  const folder = folderPath()
  if (!found || !folder || isSearching) return
  const folders = [...createdOrRemoved].map((name) => pathIn(pathIn(folder, name), ''))
  const hasFolderGone = found.hits.some(({ path }) => folders.some((gone) => path.startsWith(gone)))
  if (hasFolderGone || changed.size > MAX_REFRESHED) return runWorkspaceSearch()
  const requestId = newest
  const { hits } = await hostApi.workspace.searchFiles(folder, {
    ...found.options,
    files: [...changed],
    unsaved: unsavedTexts(),
  })
  if (requestId !== newest) return
  const paths = new Set([...changed].map((name) => pathIn(folder, name)))
  useSearch.setState(({ found }) => {
    const others = found!.hits.filter(({ path }) => !paths.has(path))
    if (hits.length === 0 && others.length === found!.hits.length) return {}
    return { found: { ...found!, hits: [...others, ...hits].sort(byPlace) } }
  })
}

function byPlace(a: SearchHit, b: SearchHit): number {
  if (a.path !== b.path) return a.path < b.path ? -1 : 1
  return a.line - b.line
}

function searchOptions(search: Search): SearchOptions {
  const { query, isReplaceShown, matchCase, matchWholeWord, useRegex, includePatterns, excludePatterns } =
    search
  return {
    // Replacing "var " must not change "variable".
    query: isReplaceShown ? query : query.trim(),
    matchCase,
    matchWholeWord,
    useRegex,
    withHidden: areHiddenShown(),
    includePatterns: patternsIn(includePatterns),
    excludePatterns: patternsIn(excludePatterns),
  }
}

const patternsIn = (text: string): string[] =>
  text
    .split(',')
    .map((pattern) => pattern.trim())
    .filter(Boolean)
