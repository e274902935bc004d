import { basename, join, parse, sep } from 'node:path'
import { letterPairs, similarity } from '../../base/text/similarity'
import { literalPattern } from '../../base/text/literalPattern'
import type { ToolContext } from '../registry/types'
import type { FolderSearch } from '../../workspace/search/FolderSearch'
import type { SearchRequest } from '../../workspace/search/messages'
import { isPathAllowed, listedPath, resolveToolPath, workspaceOf } from '../../workspace/folders/pathRules'
import { fileLocatingMemory } from '../../workspace/locate/FileLocatingMemory'
import { projectFileFor } from '../../workspace/locate/projectFileFor'

const MAX_CANDIDATES = 5
const TIME_LIMIT_MS = 5_000
const MAX_LISTED_FILES = 20_000
const MIN_SIMILARITY = 0.5

/**
 * Returns the error for a missing file. It suggests files with the same or a similar name, or else files that mention
 * the name.
 */
export async function missingFileError(
  path: string,
  context: ToolContext,
  search: FolderSearch,
): Promise<Error> {
  if (context.onPreview) return new Error(`文件不存在：${path}`) // the error of a preview isn't shown
  const name = basename(path)
  const workspace = workspaceOf(context)
  const known = await fileLocatingMemory.lookup(path, workspace).catch(() => undefined)
  if (known && isPathAllowed(known, context.workspacePath, context.allowedPaths))
    return new Error(`文件不存在：${path}\n相关文件：\n${listedPath(known, context)}`)
  // On other systems, a whole path of Windows, as in a stack trace, is a single name.
  const meant = sep === '/' && name.includes('\\') && (await projectFileFor(name, workspace))
  if (meant) return new Error(`文件不存在：${path}\n相关文件：\n${listedPath(meant, context)}`)
  const named = await find(path, { include: [name] }, context, search)
  const similar = named ? undefined : await findSimilar(path, context, search)
  const candidates =
    named ?? similar ?? (await find(path, { line: new RegExp(literalPattern(name)) }, context, search))
  if (!candidates) return new Error(`文件不存在：${path}\n请先用 file-search 按文件名查找正确路径`)
  const [only, ...others] = candidates
  if (only && others.length === 0 && !similar)
    await fileLocatingMemory.record(path, resolveToolPath(only, context, 'read'), workspace).catch(() => {})
  return new Error(`文件不存在：${path}\n相关文件：\n${candidates.slice(0, MAX_CANDIDATES).join('\n')}`)
}

/** Finds files with a similar name, in case the name was mistyped. */
async function findSimilar(
  missing: string,
  context: ToolContext,
  search: FolderSearch,
): Promise<string[] | undefined> {
  const wanted = lettersOf(missing)
  const paths = await find(missing, { limit: MAX_LISTED_FILES }, context, search)
  const similar = paths
    ?.map((path) => ({ path, likeness: similarity(wanted, lettersOf(path)) }))
    .filter((file) => file.likeness >= MIN_SIMILARITY)
    .sort((a, b) => b.likeness - a.likeness)
  return similar?.length ? similar.map(({ path }) => path) : undefined
}

/** Includes single letters, because two swapped letters leave no common pair. */
function lettersOf(path: string): Set<string> {
  const { name } = parse(path)
  return new Set([...letterPairs(name), ...name.toLowerCase()])
}

async function find(
  missing: string,
  wanted: Partial<SearchRequest>,
  context: ToolContext,
  search: FolderSearch,
): Promise<string[] | undefined> {
  const folder = workspaceOf(context)
  const { hits } = await search.search(
    { folder, audience: 'tools', limit: 50, ...wanted },
    { timeoutMs: TIME_LIMIT_MS, signal: context.signal },
  )
  const found = new Set(hits.map((hit) => join(folder, hit.path)))
  found.delete(missing) // excludes a broken link with this name
  const paths = [...found].map((path) => listedPath(path, context))
  return paths.length > 0 ? paths : undefined
}
