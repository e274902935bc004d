import { existsSync } from 'node:fs'
import { basename, relative, resolve } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { isNamedInside } from '../../../base/files/paths'
import { isScratch } from '../project/changedSources'
import { type CheckResult, passed } from './CheckResult'

interface ChangeScope {
  records: readonly ToolExecutionRecord[]
  folder: string
  /** What the plan meant to change: a guess, made before the work. */
  planned?: readonly string[]
  /** What the user named is no scratch file. */
  goal?: string
}

type Kind = 'new' | 'modified' | 'unknown'

const mostNamed = 10
const kindNames: Record<Kind, string> = { new: '新建', modified: '修改', unknown: '写入' }

/** Sends back a task that has left its own scratch files behind, and lists what it has changed. */
export function verifyChangeScope({ records, folder, planned = [], goal = '' }: ChangeScope): CheckResult {
  const written = writtenFiles(records)
  if (written.size === 0) return passed
  const shown = (path: string) => (isNamedInside(folder, path) ? relative(folder, path) : path)
  const scratch = [...written].flatMap(([path, kind]) =>
    kind === 'new' && isScratch(shown(path)) && !goal.includes(basename(path)) ? [path] : [],
  )
  const targets = planned.map((path) => resolve(folder, path))
  const names = new Set(targets.map((path) => basename(path)))
  const unplanned = targets.length > 0 ? [...written.keys()].filter((path) => !names.has(basename(path))) : []
  const lines = [
    ...listed(
      scratch,
      `你新建了 ${scratch.length} 个疑似临时/调试残留文件（命名含 __tmp / tmp- / .bak / .old / .swp 等），它们几乎必然与任务目标无关：`,
      '请立即删除这些文件（file-delete 或 rm），只保留与任务直接相关的改动。',
    ),
    ...listed(
      unplanned.map(shown),
      `检测到 ${unplanned.length} 个「不在规划目标文件清单内」的意外改动（计划外的改动极易引入无关污染）：`,
      '请立即核对：这些文件是否与任务目标直接相关？无关的修改回滚到原内容，无关的新建立即删除。不要顺带重构、重排格式、重命名或"顺手优化"任何与任务无关的代码。',
    ),
    `本次任务共写入/修改 ${written.size} 个文件：`,
    ...[...written].map(([path, kind]) => `  - ${shown(path)}（${kindNames[kind]}）`),
    targets.length > 0
      ? '（已对照规划目标文件清单：计划内的改动视为合理，无需逐文件自证；仅计划外改动需处理。）'
      : '请逐文件核对：该文件的改动是否与任务目标直接相关？无关的修改立即回滚到原内容，无关的新建立即删除。',
  ]
  const output = lines.join('\n')
  if (scratch.length === 0) return { ok: true, output }
  return { ok: false, output, note: `可能还留有临时文件：${scratch.map(shown).join('、')}` }
}

/** Files that are still there, in the order in which they were first written. */
function writtenFiles(records: readonly ToolExecutionRecord[]): Map<string, Kind> {
  const written = new Map<string, Kind>()
  for (const { changedFiles = [], beforeContent } of records) {
    const kind = beforeContent === null ? 'new' : beforeContent === undefined ? 'unknown' : 'modified'
    // A file that the task has made stays its own when it is written again.
    for (const path of changedFiles) if (written.get(path) !== 'new') written.set(path, kind)
  }
  for (const path of written.keys()) if (!existsSync(path)) written.delete(path)
  return written
}

function listed(paths: string[], before: string, after: string): string[] {
  return paths.length > 0 ? [before, ...paths.slice(0, mostNamed).map((path) => `  - ${path}`), after] : []
}
