import { readdir, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { ignoreMissing } from '../../base/files/fileEntry'
import { isPathAllowed } from '../../workspace/folders/pathRules'
import type { ToolContext } from '../registry/types'

const mostNames = 30

/** Fails where there is no folder, and then names those that are there. */
export async function requireFolder(path: string, context: ToolContext): Promise<void> {
  const found = await stat(path).catch(ignoreMissing)
  if (found?.isDirectory()) return
  if (found) throw new Error(`${path} 是文件，不是目录`)
  throw new Error(`目录不存在：${path}${await foldersAbove(path, context)}`)
}

async function foldersAbove(path: string, context: ToolContext): Promise<string> {
  const parent = dirname(path)
  if (parent === path || !isPathAllowed(parent, context.workspacePath, context.allowedPaths)) return ''
  const entries = await readdir(parent, { withFileTypes: true }).catch(() => undefined)
  if (!entries) return foldersAbove(parent, context)
  const names = entries.filter((entry) => entry.isDirectory()).map(({ name }) => `${name}/`)
  return names.length > 0 ? `\n${parent} 里的目录：${names.slice(0, mostNames).join('、')}` : ''
}
