import { basename, join, sep } from 'node:path'
import type { SearchOptions, SearchResult } from '../../../shared/hostApi/workspace'
import { anyGlob } from '../../base/text/glob'
import { isShown } from '../folders/skippedFolders'
import type { FolderSearch } from './FolderSearch'
import type { SearchRequest } from './messages'
import { userPattern } from './searchPattern'

const mostHits = 500

/** The user's search in the files of a folder. */
export async function searchFiles(
  search: FolderSearch,
  folder: string,
  options: SearchOptions,
  signal?: AbortSignal,
): Promise<SearchResult> {
  const line = userPattern(options)
  if (!line) return { hits: [], incomplete: options.query ? '正则表达式无效' : undefined }
  const include = options.includePatterns?.filter((pattern) => pattern.trim())
  const files = options.files && wantedOf(options.files, include, options.excludePatterns)
  const request: SearchRequest = {
    folder,
    audience: 'user',
    include: include?.length ? include : undefined,
    exclude: options.excludePatterns,
    line,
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

/** Those that a search of the whole folder would look into. */
function wantedOf(files: string[], include: string[] = [], exclude: string[] = []): string[] {
  const isIncluded = include.length > 0 ? anyGlob(include) : () => true
  const isExcluded = anyGlob(exclude)
  return files
    .map((path) => path.split(sep).join('/'))
    .filter((path) => path.split('/').every(isShown) && isIncluded(path) && !isExcluded(path))
}
