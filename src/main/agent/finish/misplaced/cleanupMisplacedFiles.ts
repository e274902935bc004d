import { readFile, realpath, rename, rm, rmdir, stat } from 'node:fs/promises'
import { basename, dirname, resolve, sep } from 'node:path'
import { isSubPath } from '../../../base/files/paths'
import type { AgentState } from '../../task/state/AgentState'
import { findSameNameFiles } from '../../../workspace/locate/findSameNameFiles'

export interface MisplacedFileReport {
  /** Copies of source files that lay in the wrong place. */
  removed: string[]
  moved: { from: string; to: string; backup?: string }[]
  suspected: { written: string; sourceFile: string }[]
}

/** Each folder may have one of its own. */
const perFolder =
  /^(?:index\..*|main\..*|__init__\.py|readme.*|license.*|package(?:-lock)?\.json|.*\.config\.\w+|[jt]sconfig.*\.json|pyproject\.toml|cargo\.toml|go\.mod|makefile|dockerfile|\..*)$/i

/**
 * Models write a file under the right name into the wrong folder. What the task itself made, and what has just one
 * counterpart that it left alone, goes where it belongs; all else is only told.
 */
export async function cleanupMisplacedFiles(
  state: Pick<AgentState, 'workspacePath' | 'toolExecutions'>,
): Promise<MisplacedFileReport> {
  const report: MisplacedFileReport = { removed: [], moved: [], suspected: [] }
  const { workspacePath, toolExecutions } = state
  if (!workspacePath) return report
  const written = new Set(toolExecutions.flatMap(({ changedFiles = [] }) => changedFiles))
  const created = toolExecutions.filter(
    ({ name, success, beforeContent }) =>
      success && beforeContent === null && (name === 'file-write' || name === 'file-append'),
  )
  for (const path of new Set(created.flatMap(({ changedFiles = [] }) => changedFiles)))
    await repair(path, resolve(workspacePath), written, report).catch((error: unknown) =>
      console.warn(`[finalize.node] 错位检查失败: ${path}`, error),
    )
  return report
}

async function repair(
  path: string,
  workspace: string,
  written: ReadonlySet<string>,
  report: MisplacedFileReport,
): Promise<void> {
  if (!isSubPath(workspace, path) || isUnderSourceDir(path, workspace)) return
  const size = (await stat(path).catch(() => undefined))?.size
  if (!size) return
  const own = await realpath(path)
  const counterparts: string[] = []
  for (const candidate of await findSameNameFiles(workspace, basename(path)))
    if (isUnderSourceDir(candidate, workspace) && (await realpath(candidate)) !== own)
      counterparts.push(candidate)
  const [target] = counterparts
  if (!target) return
  const suspect = () => void report.suspected.push({ written: path, sourceFile: target })
  if (perFolder.test(basename(path)) || counterparts.some((candidate) => written.has(candidate))) return

  const content = await readFile(path)
  for (const candidate of counterparts)
    if (content.equals(await readFile(candidate))) {
      await rm(path)
      await removeIfEmpty(dirname(path))
      return void report.removed.push(path)
    }
  if (counterparts.length > 1) return suspect()
  const backup = `${target}.bak-${Date.now()}`
  await rename(target, backup)
  try {
    await rename(path, target)
  } catch {
    await rename(backup, target)
    return suspect()
  }
  await removeIfEmpty(dirname(path))
  report.moved.push({ from: path, to: target, backup })
}

/** Only folders below the workspace count: it may itself lie in one of such a name. */
export function isUnderSourceDir(path: string, workspace: string): boolean {
  const folders = dirname(path).slice(workspace.length).split(sep)
  return folders.some((folder) => ['src', 'lib', 'app', 'core'].includes(folder))
}

async function removeIfEmpty(folder: string): Promise<void> {
  await rmdir(folder).catch(() => {}) // it holds something else
}
