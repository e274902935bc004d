/*
 * Turns a user's search options into a request for `FolderSearch` and its answer into what the
 * user sees. Globs and hidden folders named in them decide which files are searched, unsaved texts
 * take the place of files, and a given list of files is filtered by the same rules. The hits come
 * back with full paths and with columns counted from 1.
 */
import { basename, join, relative, sep } from 'node:path'
import type { SearchOptions, SearchResult } from '../../../shared/hostApi/workspace'
import { anyGlob } from '../../base/text/glob'
import { audiences } from './audiences'
import type { FolderSearch } from './FolderSearch'
import type { SearchRequest } from './messages'
import { userPattern } from './searchPattern'
import { isInScope, namesIn, withFolders, type SearchScope } from './searchScope'

const mostHits = 500

/** Searches the files of a folder for the user. */
export async function searchFiles(
  search: FolderSearch,
  folder: string,
  options: SearchOptions,
  signal?: AbortSignal,
): Promise<SearchResult> {
  const line = userPattern(options)
  // An empty query has no pattern either, but only an invalid one is reported.
  if (!line) return { hits: [], incomplete: options.query ? '正则表达式无效' : undefined }
  const patterns = options.includePatterns?.filter((pattern) => pattern.trim()) ?? []
  const scope = { withHidden: options.withHidden, named: namesIn(patterns) }
  const include = withFolders(patterns)
  const exclude = withFolders(options.excludePatterns ?? [])
  const files = options.files && wantedOf(options.files, { scope, include, exclude })
  // The limit is one more than is shown. A total of 501 thus proves that hits are left out, while
  // exactly 500 still count as complete.
  const request: SearchRequest = {
    folder,
    audience: 'user',
    scope,
    include: include.length > 0 ? include : undefined,
    exclude,
    line,
    texts: unsavedTexts(folder, options.unsaved),
    limit: mostHits + 1,
    stopsAtLimit: true,
    withMarks: true,
  }
  const { total, hits, incomplete } = await search.search(request, { files, signal })
  return {
    hits: hits.slice(0, mostHits).map(({ path, line = 1, column = 0, text = '', marks = [] }) => ({
      path: join(folder, path),
      name: basename(path),
      line,
      column: column + 1,
      content: text,
      marks,
    })),
    incomplete: total > mostHits ? `结果过多，只显示 ${mostHits} 个；请缩小范围` : incomplete,
  }
}

/** Returns the texts by relative path, without those that are as long as files that aren't searched. */
function unsavedTexts(folder: string, unsaved: SearchOptions['unsaved'] = []): Map<string, string> {
  // Measured in bytes, as files are: a Chinese character usually counts as 3 in UTF-8.
  const searched = unsaved.filter(({ text }) => Buffer.byteLength(text) <= audiences.user.maxFileBytes)
  // The keys must have the form of the paths in a search, so `src\a.ts` on Windows becomes
  // `src/a.ts`.
  return new Map(searched.map(({ path, text }) => [relative(folder, path).split(sep).join('/'), text]))
}

interface Wanted {
  scope: SearchScope
  include: string[]
  exclude: string[]
}

/** Returns those of the files that a search of the whole folder would include. */
function wantedOf(files: string[], { scope, include, exclude }: Wanted): string[] {
  // Without include patterns every file is wanted, not none.
  const isIncluded = include.length > 0 ? anyGlob(include) : () => true
  const isExcluded = anyGlob(exclude)
  return files
    .map((path) => path.split(sep).join('/'))
    .filter((path) => isInScope(path, scope) && isIncluded(path) && !isExcluded(path))
}
