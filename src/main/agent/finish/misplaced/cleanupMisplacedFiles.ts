import { readFile, realpath, rename, rm, rmdir, stat } from 'node:fs/promises'
import { basename, dirname, relative, resolve, sep } from 'node:path'
import { isSubPath } from '../../../base/files/paths'
import type { AgentState } from '../../task/state/AgentState'
import { findFilesNamed } from '../../../workspace/locate/findFilesNamed'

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
 * counterpart that it left alone, goes where it belongs; all else is only told. A place that the goal names is right.
 */
export async function cleanupMisplacedFiles(
  state: Pick<AgentState, 'goal' | 'workspacePath' | 'toolExecutions'>,
): Promise<MisplacedFileReport> {
  const report: MisplacedFileReport = { removed: [], moved: [], suspected: [] }
  const { goal, workspacePath, toolExecutions } = state
  if (!workspacePath) return report
  const workspace = resolve(workspacePath)
  const isWanted = (path: string) => {
    const place = relative(workspace, path).replaceAll('\\', '/')
    return place.includes('/') && goal.includes(place)
  }
  const files = writtenOutsideSources(toolExecutions, workspace).filter(({ path }) => !isWanted(path))
  if (files.length === 0) return report
  const namesakes = await findFilesNamed(
    files.map(({ path }) => basename(path)),
    workspace,
  )
  const changed = new Set(toolExecutions.flatMap(({ changedFiles = [] }) => changedFiles))
  for (const file of files) {
    const sources = (namesakes.get(basename(file.path)) ?? []).filter((path) =>
      isUnderSourceDir(path, workspace),
    )
    await repair(file, sources, changed, report).catch((error: unknown) =>
      console.warn(`[finalize.node] 错位检查失败: ${file.path}`, error),
    )
  }
  return report
}

interface WrittenFile {
  path: string
  /** There was none before. */
  isNew: boolean
}

function writtenOutsideSources(records: AgentState['toolExecutions'], workspace: string): WrittenFile[] {
  const written = new Map<string, WrittenFile>()
  for (const { name, success, beforeContent, changedFiles = [] } of records)
    for (const path of success && /^file-(?:write|append)$/.test(name) ? changedFiles : [])
      if (!written.has(path)) written.set(path, { path, isNew: beforeContent === null })
  return [...written.values()].filter(
    ({ path }) =>
      isSubPath(workspace, path) && !isUnderSourceDir(path, workspace) && !perFolder.test(basename(path)),
  )
}

async function repair(
  { path, isNew }: WrittenFile,
  sources: string[],
  changed: ReadonlySet<string>,
  report: MisplacedFileReport,
): Promise<void> {
  const size = (await stat(path).catch(() => undefined))?.size
  if (!size) return
  const own = await realpath(path)
  const counterparts: string[] = []
  for (const source of sources) if ((await realpath(source)) !== own) counterparts.push(source)
  const [target] = counterparts
  if (!target) return
  const suspect = () => void report.suspected.push({ written: path, sourceFile: target })
  if (!isNew || counterparts.some((candidate) => changed.has(candidate))) return suspect()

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
function isUnderSourceDir(path: string, workspace: string): boolean {
  const folders = dirname(path).slice(workspace.length).split(sep)
  return folders.some((folder) => ['src', 'lib', 'app', 'core'].includes(folder))
}

async function removeIfEmpty(folder: string): Promise<void> {
  await rmdir(folder).catch(() => {}) // it holds something else
}
