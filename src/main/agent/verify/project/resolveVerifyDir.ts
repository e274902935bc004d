import { basename, dirname } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { lockFiles } from '../../../tools/commands/packageManager'
import { sourcesChangedBy } from './changedSources'
import { projectAround } from './projectFolders'

/** Caches the project root for each folder; undefined if the folder is in no project. */
type KnownFolders = Map<string, string | undefined>

/** Returns the project that the task has changed last, or else the workspace. */
export function resolveVerifyDir(records: readonly ToolExecutionRecord[], workspace: string): string {
  // Start with the latest calls, which usually suffice.
  const known: KnownFolders = new Map()
  for (const record of records.toReversed()) {
    const [latest] = projectsChangedBy([record], workspace, known)
    if (latest && !hasOnlyLockFiles(latest)) return latest[0]
  }
  return [...projectsChangedBy(records, workspace, known).keys()][0] ?? workspace
}

/** Returns the projects that a task has changed, the latest first, each with its changed files. */
export function projectsChangedBy(
  records: readonly ToolExecutionRecord[],
  workspace: string,
  known: KnownFolders = new Map(),
): Map<string, string[]> {
  const projectOf = (folder: string) => {
    if (!known.has(folder) && known.size < maxFolders) known.set(folder, projectAround(folder, workspace))
    return known.get(folder)
  }
  const projects = new Map<string, string[]>()
  for (const record of records.toReversed()) {
    const changed = sourcesChangedBy(record)
    const isPlaced = changed.some((path) => projectOf(dirname(path)))
    for (const path of changed) {
      const project = projectOf(isPlaced ? dirname(path) : (record.finalCwd ?? dirname(path)))
      if (!project) continue
      const files = projects.get(project) ?? []
      files.push(path)
      projects.set(project, files)
    }
  }
  // Ignore projects with only a changed lock file: installing a package updates the one at the monorepo root.
  const worked = [...projects].filter((project) => !hasOnlyLockFiles(project))
  return worked.length > 0 ? new Map(worked) : projects
}

function hasOnlyLockFiles([, files]: [string, string[]]): boolean {
  return files.every((path) => lockFileNames.has(basename(path)))
}

const lockFileNames = new Set(Object.values(lockFiles))
/** Limits the search after a command that has changed thousands of files. */
const maxFolders = 200
