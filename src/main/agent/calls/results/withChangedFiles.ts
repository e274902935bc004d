import { existsSync } from 'node:fs'
import { relative } from 'node:path'
import type { ToolResult } from '../../../tools/registry/types'
import type { PreparedCall } from '../PreparedCall'
import type { CallOutcome } from '../runCall'

const maxNames = 10

/** Tells the model which files a command has changed, because its output often doesn't say so. */
export function withChangedFiles(
  { tool, effects, context }: Pick<PreparedCall, 'tool' | 'effects' | 'context'>,
  outcome: CallOutcome & { result: ToolResult },
): ToolResult {
  const { result } = outcome
  if (!effects.canWriteAnything || effects.isReadOnlyCommand || tool?.onlyReads) return result
  const note = describeChanges(outcome, context.workspacePath ?? '')
  if (!note) return result
  if (typeof result === 'string') return `${result}\n${note}`
  return { ...result, note: result.note ? `${String(result.note)}\n${note}` : note }
}

function describeChanges(
  { result, trackedFiles, addedFiles, isAllTracked }: CallOutcome & { result: ToolResult },
  workspace: string,
): string {
  if (trackedFiles.length === 0) {
    const isRunning = typeof result !== 'string' && result.devServer === true
    return isAllTracked && !isRunning ? '没有改动工作区里的文件' : ''
  }
  const added = new Set(addedFiles)
  const names = trackedFiles.slice(0, maxNames).map((path) => {
    const state = existsSync(path) ? (added.has(path) ? '（新）' : '') : '（已不在）'
    return relative(workspace, path) + state
  })
  const rest = trackedFiles.length - names.length
  return `改动的文件：${names.join('、')}${rest > 0 ? ` 等 ${trackedFiles.length} 个` : ''}`
}
