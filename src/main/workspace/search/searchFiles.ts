import { basename, join } from 'node:path'
import type { SearchOptions, SearchResult } from '../../../shared/hostApi/workspace'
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
  const request: SearchRequest = {
    folder,
    audience: 'user',
    include: include?.length ? include : undefined,
    exclude: options.excludePatterns,
    line,
    limit: mostHits,
    stopsAtLimit: true,
    withMarks: true,
  }
  const { total, hits, incomplete } = await search.search(request, { signal })
  return {
    hits: hits.map(({ path, line = 1, column = 0, text = '', marks = [] }) => ({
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
