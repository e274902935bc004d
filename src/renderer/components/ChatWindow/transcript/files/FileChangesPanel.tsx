/*
 * Groups a task's file changes by path and shows one card for each group, unresolved ones first.
 * The panel puts the list into a fold, while the list can also be used alone; both derive their
 * groups from the same changes.
 */
import { useMemo } from 'react'
import type { TaskFileChange } from '../../../../stores/tasks/agentTask'
import { Icon } from '../../../../theme/Icon'
import { Fold } from '../parts/Fold'
import { LongList } from '../../../controls/LongList'
import { FileDiffCard } from './FileDiffCard'
import { mergeFileChangesByPath } from './mergeFileChangesByPath'
import './files.css'

const FILES_AT_ONCE = 30
/**
 * One shared array, because a new default on each render would make useMemo compute the groups
 * again every time.
 */
const NO_CHANGES: TaskFileChange[] = []

interface FileChangesPanelProps {
  taskId: string
  changes?: TaskFileChange[]
}

/** Shows the files that a task has changed, in a collapsible section. */
export function FileChangesPanel({ taskId, changes = NO_CHANGES }: FileChangesPanelProps) {
  const { pending, resolved } = useChangedFiles(changes)
  // The groups are needed here only to know whether there is anything to show.
  if (pending.length + resolved.length === 0) return null
  return (
    <Fold
      rowKey={`${taskId}:files`}
      className="file-changes"
      label={
        <>
          <Icon name="FileCode" size={14} />
          <span>文件修改：查看与撤销</span>
        </>
      }
    >
      {() => <FileChangesList taskId={taskId} changes={changes} />}
    </Fold>
  )
}

/** Lists changed files, each with an undo button. */
export function FileChangesList({ taskId, changes = NO_CHANGES }: FileChangesPanelProps) {
  const { pending, resolved } = useChangedFiles(changes)
  return (
    <LongList items={[...pending, ...resolved]} atOnce={FILES_AT_ONCE} unit="个文件">
      {(change) => (
        <FileDiffCard key={`${change.filePath}:${change.resolved}`} taskId={taskId} change={change} />
      )}
    </LongList>
  )
}

/**
 * Unresolved and resolved changes are merged apart, so a file with both gets two cards. That is
 * why the card's key contains the state as well as the path.
 */
const useChangedFiles = (changes: TaskFileChange[]) =>
  useMemo(
    () => ({
      pending: mergeFileChangesByPath(changes.filter((change) => !change.resolved)),
      resolved: mergeFileChangesByPath(changes.filter((change) => change.resolved)),
    }),
    [changes],
  )
