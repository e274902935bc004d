import { existsSync } from 'node:fs'
import { basename, extname, resolve } from 'node:path'
import type { GeneratedFile, ToolExecutionRecord } from '../../../shared/agent/work'
import { FILE_WRITE_TOOLS } from '../task/names'

/** The files that a task wrote and that still exist, each once. */
export function generatedFilesOf(records: ToolExecutionRecord[]): GeneratedFile[] {
  const files = new Map<string, GeneratedFile>()
  for (const { name, result, success, beforeContent } of records) {
    if (!success || !(FILE_WRITE_TOOLS.has(name) || /-gen(?:erate)?$/.test(name))) continue
    const path = pathIn(result)
    if (!path || files.has(resolve(path)) || !existsSync(path)) continue
    files.set(resolve(path), {
      path,
      name: basename(path),
      type: extname(path).slice(1).toLowerCase() || 'file',
      changeType: beforeContent === null ? 'added' : 'modified',
    })
  }
  return [...files.values()]
}

/** The result may be cut off behind its path. */
function pathIn(result: string): string | undefined {
  const path = /"path":\s*("(?:[^"\\]|\\.)*")/.exec(result)?.[1]
  return path && (JSON.parse(path) as string)
}
