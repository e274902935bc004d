import { entryAt } from '../../base/files/fileEntry'
import { basename, dirname, resolve, sep } from 'node:path'
import { isSubPath } from '../../base/files/paths'
import { findFilesNamed } from '../../workspace/locate/findFilesNamed'
import type { AgentState } from '../task/state/AgentState'

interface MisplacedFile {
  path: string
  /** The source file with the same name, which the task hasn't changed. */
  namesake: string
}

/** Matches names that are normal in several folders. */
const commonFileName =
  /^(?:index\..*|main\..*|__init__\.py|readme.*|license.*|package(?:-lock)?\.json|.*\.config\.\w+|[jt]sconfig.*\.json|pyproject\.toml|cargo\.toml|go\.mod|makefile|dockerfile|\..*)$/i

/**
 * Finds new files outside the source folders that have the same name as a source file. The model may have written to
 * the wrong folder, so the user is asked to check.
 */
export async function findMisplacedFiles({
  workspacePath,
  toolExecutions,
}: Pick<AgentState, 'workspacePath' | 'toolExecutions'>): Promise<MisplacedFile[]> {
  if (!workspacePath) return []
  const workspace = resolve(workspacePath)
  const changed = new Set(toolExecutions.flatMap(({ changedFiles = [] }) => changedFiles))
  const created = toolExecutions.flatMap(({ success, beforeContent, changedFiles = [] }) =>
    success && beforeContent === null ? changedFiles : [],
  )
  const files = [...new Set(created)].filter(
    (path) =>
      isSubPath(workspace, path) &&
      !isUnderSourceDir(path, workspace) &&
      !commonFileName.test(basename(path)) &&
      entryAt(path),
  )
  if (files.length === 0) return []
  const namesakes = await findFilesNamed(
    files.map((path) => basename(path)),
    workspace,
  )
  return files.flatMap((path) => {
    const sources = (namesakes.get(basename(path)) ?? []).filter((source) =>
      isUnderSourceDir(source, workspace),
    )
    const [namesake] = sources
    return namesake && !sources.some((source) => changed.has(source)) ? [{ path, namesake }] : []
  })
}

/** Looks only at folders inside the workspace, because the workspace's own path may contain such a name. */
function isUnderSourceDir(path: string, workspace: string): boolean {
  const folders = dirname(path).slice(workspace.length).split(sep)
  return folders.some((folder) => ['src', 'lib', 'app', 'core'].includes(folder))
}
