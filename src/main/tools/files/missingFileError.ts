import { basename, join } from 'node:path'
import { literalPattern } from '../../base/text/literalPattern'
import type { ToolContext } from '../registry/types'
import type { FolderSearch } from '../../workspace/search/FolderSearch'
import type { SearchRequest } from '../../workspace/search/messages'
import { isPathAllowed, listedPath, resolveToolPath, workspaceOf } from '../../workspace/folders/pathRules'
import { fileLocatingMemory } from '../../workspace/locate/FileLocatingMemory'

const MAX_CANDIDATES = 5
const TIME_LIMIT_MS = 5_000

/** The failure for a file that isn't there, with files of that name, else with files that mention it. */
export async function missingFileError(
  path: string,
  context: ToolContext,
  search: FolderSearch,
): Promise<Error> {
  const name = basename(path)
  const workspace = workspaceOf(context)
  const known = await fileLocatingMemory.lookup(path, workspace).catch(() => undefined)
  if (known && isPathAllowed(known, context.workspacePath, context.allowedPaths))
    return new Error(`文件不存在：${path}\n相关文件：\n${listedPath(known, context)}`)
  const candidates =
    (await find(path, { include: [name] }, context, search)) ??
    (await find(path, { line: new RegExp(literalPattern(name)) }, context, search))
  if (!candidates) return new Error(`文件不存在：${path}\n请先用 file-search 按文件名查找正确路径`)
  const [only, ...others] = candidates
  if (only && others.length === 0)
    await fileLocatingMemory.record(path, resolveToolPath(only, context, 'read'), workspace).catch(() => {})
  return new Error(`文件不存在：${path}\n相关文件：\n${candidates.join('\n')}`)
}

async function find(
  missing: string,
  wanted: Pick<SearchRequest, 'include' | 'line'>,
  context: ToolContext,
  search: FolderSearch,
): Promise<string[] | undefined> {
  const folder = workspaceOf(context)
  const { hits } = await search.search(
    { folder, audience: 'tools', limit: 50, ...wanted },
    { timeoutMs: TIME_LIMIT_MS, signal: context.signal },
  )
  const found = new Set(hits.map((hit) => join(folder, hit.path)))
  found.delete(missing) // a link to nothing
  const paths = [...found].map((path) => listedPath(path, context))
  return paths.length > 0 ? paths.slice(0, MAX_CANDIDATES) : undefined
}
