import type { GeneratedFile } from '../../../../../shared/agent/work'
import type { AgentTask, TaskFileChange } from '../../../../stores/tasks/agentTask'

/** All that a task changed in one file. Its `backupId` is that of the first change: undone there, all is undone. */
export interface MergedFileChange extends TaskFileChange {
  /** Oldest first. */
  changes: TaskFileChange[]
}

/** The files that a task has made, without those that were taken back since. */
export function filesLeft({
  files = [],
  fileChanges = [],
}: Pick<AgentTask, 'files' | 'fileChanges'>): GeneratedFile[] {
  const isPending = new Map<string, boolean>()
  for (const { filePath, resolved } of fileChanges)
    isPending.set(filePath, !resolved || isPending.get(filePath) === true)
  return files.filter(({ path }) => isPending.get(path) !== false)
}

/** The id of a change begins with its time. They may be told in another order than they were made. */
const timeOf = ({ backupId }: TaskFileChange) => Number.parseInt(backupId) || 0

/** One entry for each file, in the order in which they were first changed; none for what came and went again. */
export function mergeFileChangesByPath(changes: readonly TaskFileChange[]): MergedFileChange[] {
  const groups = new Map<string, TaskFileChange[]>()
  for (const change of changes) {
    const path = change.filePath.replaceAll('\\', '/')
    groups.set(path, [...(groups.get(path) ?? []), change])
  }
  const merged = [...groups.values()].map((told) => {
    const group = told.toSorted((a, b) => timeOf(a) - timeOf(b))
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
