/*
 * Gives folder tools a shared schema for ignored patterns and a check that a path is an existing
 * folder.
 */
import { stat } from 'node:fs/promises'
import { ignoreAbsent } from '../../system/absent'
import type { JsonSchema } from '../framework/types'

export const IGNORE_GLOBS: JsonSchema = {
  type: 'array',
  items: { type: 'string' },
  description: '要忽略的文件或目录的通配模式，如 ["*.min.js", "docs/**"]',
}

export async function requireFolder(path: string): Promise<void> {
  // stat follows links, so a link to a folder passes.
  const found = await stat(path).catch(ignoreAbsent)
  if (!found) throw new Error(`目录不存在：${path}`)
  if (!found.isDirectory()) throw new Error(`${path} 是文件，不是目录`)
}
