import { basename, join } from 'node:path'
import type { SearchHit, SearchOptions } from '../../../shared/hostApi/workspace'
import type { FolderSearch } from './FolderSearch'
import { userPattern } from './searchPattern'

const mostHits = 500

/** The user's search in the files of a folder. */
export async function searchFiles(
  search: FolderSearch,
  folder: string,
  options: SearchOptions,
): Promise<SearchHit[]> {
  const line = userPattern(options)
  if (!line) return []
  const include = options.includePatterns?.filter((pattern) => pattern.trim())
  const { hits } = await search.search({
    folder,
    audience: 'user',
    include: include?.length ? include : undefined,
    exclude: options.excludePatterns,
    line,
    limit: mostHits,
    stopsAtLimit: true,
  })
  return hits.map(({ path, line = 0, text = '', matchLength = 0 }) => ({
    path: join(folder, path),
    name: basename(path),
    line,
    content: text,
    matchLength,
  }))
}
