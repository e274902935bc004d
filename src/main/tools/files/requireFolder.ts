/*
 * Lets a tool go on only if its folder exists. Otherwise it climbs from the path to the nearest
 * parent that can be read and names the folders there in the error, without leaving the allowed
 * folders.
 */
import { readdir, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { ignoreMissing } from '../../base/files/fileEntry'
import { isPathAllowed } from '../../workspace/folders/pathRules'
import type { ToolContext } from '../registry/types'

const maxNames = 30

/** Throws if the folder doesn't exist. The error lists the existing folders next to it. */
export async function requireFolder(path: string, context: ToolContext): Promise<void> {
  const found = await stat(path).catch(ignoreMissing)
  if (found?.isDirectory()) return
  if (found) throw new Error(`${path} 是文件，不是目录`)
  throw new Error(`目录不存在：${path}${await listNearbyFolders(path, context)}`)
}

async function listNearbyFolders(path: string, context: ToolContext): Promise<string> {
  const parent = dirname(path)
  // `dirname` returns a root unchanged, which ends the climb.
  if (parent === path || !isPathAllowed(parent, context.workspacePath, context.allowedPaths)) return ''
  const entries = await readdir(parent, { withFileTypes: true }).catch(() => undefined)
  // If only `/a` exists, `/a/b/c` fails to read `/a/b` and then lists the folders in `/a`.
  if (!entries) return listNearbyFolders(parent, context)
  const names = entries.filter((entry) => entry.isDirectory()).map(({ name }) => `${name}/`)
  return names.length > 0 ? `\n${parent} 里的目录：${names.slice(0, maxNames).join('、')}` : ''
}
