import { dirname, relative, resolve, sep } from 'node:path'
import { getAppRoot } from '../../base/program/appFolders'
import { getDefaultWorkspacePath } from '../../base/files/defaultWorkspace'
import {
  entryPathOf,
  expandHomePath,
  isNamedInside,
  isPathAllowed,
  isSubPath,
  outsideWorkspaceText,
  realPathOf,
} from '../../base/files/pathRules'
import { isNpmErrorLog } from './npmErrors'
import type { ToolContext } from '../registry/types'

export type PathUse = 'read' | 'write' | 'delete'

export function workspaceOf(context: ToolContext): string {
  return context.workspacePath || getDefaultWorkspacePath()
}

/** Where relative paths start. */
function baseFolder(context: ToolContext): string {
  return resolve(expandHomePath(context.currentCwd || workspaceOf(context)))
}

/**
 * The absolute path that a file tool uses for this argument; throws the refusal. Whoever judges a
 * call before it runs asks here too, so that guard and tool mean the same file.
 */
export function resolveToolPath(path: string, context: ToolContext, use: PathUse): string {
  const workspace = workspaceOf(context)
  const allowed = context.allowedPaths ?? []
  const target = resolve(baseFolder(context), expandHomePath(path))
  // A link may be deleted, wherever it points: what counts is the folder that holds it.
  const judged = use === 'delete' ? dirname(target) : target
  if (!isPathAllowed(judged, workspace, allowed)) {
    if (use === 'read' && isNpmErrorLog(realPathOf(target))) return target
    const folders = [workspace, ...allowed].map((folder) => resolve(expandHomePath(folder)))
    if (folders.includes(target)) throw new Error(`file-delete 只删除文件，${path} 是目录`)
    const named = folders.some((folder) => isNamedInside(folder, judged))
    throw new Error(named ? `链接指向允许的目录之外，已拒绝：${path}` : outsideWorkspaceText(path, workspace))
  }
  if (use !== 'read' && isOwnFile(use === 'delete' ? entryPathOf(target) : realPathOf(target)))
    throw new Error(`禁止修改应用自身目录内的文件：${path}`)
  return target
}

/** A path as it works in a later call: relative to the base folder, else absolute. */
export function listedPath(path: string, context: ToolContext): string {
  const base = baseFolder(context)
  return isNamedInside(base, path) ? relative(base, path).split(sep).join('/') || '.' : path
}

function isOwnFile(path: string): boolean {
  const own = getAppRoot()
  return own !== undefined && isSubPath(own, path)
}
