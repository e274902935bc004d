import type { GeneratedFile } from '../../../../../shared/agent/work'
import type { AgentTask, TaskFileChange } from '../../../../stores/tasks/agentTask'

/** All changes of a task to one file. `backupId` belongs to the first change, so that undoing it undoes all of them. */
export interface MergedFileChange extends TaskFileChange {
  /** Oldest first. */
  changes: TaskFileChange[]
}

/** Returns the files that a task has created, without those that were undone later. */
export function remainingFiles({
  files = [],
  fileChanges = [],
}: Pick<AgentTask, 'files' | 'fileChanges'>): GeneratedFile[] {
  const isPending = new Map<string, boolean>()
  for (const { filePath, resolved } of fileChanges)
    isPending.set(filePath, !resolved || isPending.get(filePath) === true)
  return files.filter(({ path }) => isPending.get(path) !== false)
}

/** Returns when a change was made. The backup's id starts with that time. Changes may be reported in another order. */
const timeOf = ({ backupId }: TaskFileChange) => Number.parseInt(backupId) || 0

/**
 * Returns one entry for each changed file, in the order of their first changes. Files that were created and deleted
 * again are left out.
 */
export function mergeFileChangesByPath(changes: readonly TaskFileChange[]): MergedFileChange[] {
  const groups = new Map<string, TaskFileChange[]>()
  for (const change of changes) {
    const path = change.filePath.replaceAll('\\', '/')
    groups.set(path, [...(groups.get(path) ?? []), change])
  }
  const merged = [...groups.values()].map((reported) => {
    const group = reported.toSorted((a, b) => timeOf(a) - timeOf(b))
    const first = group[0]!
    const last = group.at(-1)!
    return {
      ...last,
      changes: group,
      backupId: first.backupId,
      isNewFile: first.isNewFile,
      taskBackupCount: group.length,
      backupCount: Math.max(first.backupCount, last.backupCount),
    }
  })
  return merged.filter(({ isNewFile, isDeletedFile }) => !isNewFile || !isDeletedFile)
}
