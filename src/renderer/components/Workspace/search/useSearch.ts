import { create } from 'zustand'
import type { SearchHit, SearchOptions, SearchResult } from '../../../../shared/hostApi/workspace'
import { messageOf } from '../../../../shared/result'
import { areHiddenShown } from '../folder/hiddenFiles'
import { onFilesChanged } from '../folder/changes'
import { pathIn } from '../../../fileTypes/paths'
import { folderPath, useFolder } from '../folder/useFolder'
import { isAutoSaveOn } from '../tabs/autoSave'
import { saveSilently } from '../tabs/saveTab'

const PAUSE_MS = 200
/** Of more changed files the whole folder is searched again. */
const MOST_REFRESHED = 500

export interface Found extends SearchResult {
  /** What was searched for: a replacement is for just these hits. */
  options: SearchOptions
}

export interface SearchSettings {
  query: string
  matchCase: boolean
  matchWholeWord: boolean
  useRegex: boolean
  /** File patterns with commas between them. */
  includePatterns: string
  excludePatterns: string
}

interface Search extends SearchSettings {
  replaceText: string
  isReplaceShown: boolean
  /** Undefined while there is nothing to search for. */
  found?: Found
  isSearching: boolean
  isReplacing: boolean
  /** There is a replacement to take back. */
  canUndo: boolean
  /** Paths of the files whose hits are folded away. */
  collapsed: ReadonlySet<string>
  /** Grows whenever the field for the query is to get the focus. */
  calls: number
}

/** The search in the folder. It stays while the side bar shows something else. */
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
  calls: 0,
}))

let newest = 0
let pause: ReturnType<typeof setTimeout> | undefined

/** Searches once the user pauses. */
export function changeSearch(change: Partial<SearchSettings>): void {
  useSearch.setState(change)
  clearTimeout(pause)
  pause = setTimeout(() => void runWorkspaceSearch(), PAUSE_MS)
}

/** Late answers to an older search count for nothing. */
export async function runWorkspaceSearch(): Promise<void> {
  clearTimeout(pause)
  const mine = ++newest
  const folder = folderPath()
  const search = useSearch.getState()
  const options = searchOptions(search)
  if (!folder || !options.query)
    return useSearch.setState({ found: search.query ? { hits: [], options } : undefined, isSearching: false })
  useSearch.setState({ isSearching: true })
  if (isAutoSaveOn()) await saveSilently() // what was just typed is to be found, too
  const result = await hostApi.workspace
    .searchFiles(folder, options)
    .catch((error): SearchResult => ({ hits: [], incomplete: messageOf(error) }))
  if (mine === newest)
    useSearch.setState({ found: { ...result, options }, isSearching: false, collapsed: new Set() })
}

useFolder.subscribe(({ folder }, before) => {
  if (folder?.path === before.folder?.path) return
  useSearch.setState({ canUndo: false })
  void runWorkspaceSearch()
})

/** What changes on the disk is searched again, so that the hits stay where they are said to be. */
onFilesChanged((changed, cameOrWent) => void searchAgain(changed, cameOrWent))

async function searchAgain(changed: Set<string>, cameOrWent: Set<string>): Promise<void> {
  const { found, isSearching } = useSearch.getState()
  const folder = folderPath()
  if (!found || !folder || isSearching) return
  const folders = [...cameOrWent].map((name) => pathIn(pathIn(folder, name), ''))
  const hasFolderGone = found.hits.some(({ path }) => folders.some((gone) => path.startsWith(gone)))
  if (hasFolderGone || changed.size > MOST_REFRESHED) return runWorkspaceSearch()
  const mine = newest
  const { hits } = await hostApi.workspace.searchFiles(folder, { ...found.options, files: [...changed] })
  if (mine !== newest) return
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

function searchOptions(search: SearchSettings): SearchOptions {
  const { query, matchCase, matchWholeWord, useRegex, includePatterns, excludePatterns } = search
  return {
    query: query.trim(),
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
