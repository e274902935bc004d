import { existsSync } from 'node:fs'
import { basename, isAbsolute, join } from 'node:path'
import { isFolder } from '../../../base/files/fileEntry'
import { FolderSearch } from '../../../workspace/search/FolderSearch'

/** Whether a file is there: at its path, or anywhere in the workspace when only its name is known. */
export async function findFileInWorkspace(
  workspace: string,
  name: string,
  signal?: AbortSignal,
): Promise<boolean> {
  if (!workspace || !isFolder(workspace)) return false
  if (isAbsolute(name)) return existsSync(name)
  if (existsSync(join(workspace, name))) return true
  if (/[\\/]/.test(name)) return false
  const search = new FolderSearch()
  try {
    const request = { folder: workspace, audience: 'tools', name, limit: mostSimilar } as const
    const { hits } = await search.search(request, { signal })
    return hits.some(({ path }) => basename(path) === name)
  } finally {
    search.close()
  }
}

/** The search also finds names that only hold this one. */
const mostSimilar = 1000
