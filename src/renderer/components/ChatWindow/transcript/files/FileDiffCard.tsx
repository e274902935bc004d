/*
 * Shows one changed file with its line counts, its diffs and the buttons to undo or open it. The
 * diffs come from useDiffs and feed both the counts and the unfolded content. useUndo holds the
 * state of an undo: while it runs the button is disabled, and its outcome appears below the fold,
 * where it is visible even when folded.
 */
import { useEffect, useState } from 'react'
import type { BackupDiff } from '../../../../../shared/agent/work'
import { IconButton } from '../../../controls/buttons/Button'
import { openOutside } from '../../../controls/files/openOutside'
import { Fold } from '../parts/Fold'
import { UndoResult } from './UndoResult'
import { changedName, changeKind } from './changeKind'
import { DiffView, LineCounts } from '../../../Diff/DiffView'
import { FileLangBadge } from './FileLangBadge'
import type { MergedFileChange } from './mergeFileChangesByPath'
import { useUndo } from './useUndo'

/** A changed file: one line that expands to the diff, with a button that undoes all of the task's changes to it. */
export function FileDiffCard({ taskId, change }: { taskId: string; change: MergedFileChange }) {
  // Once a change is resolved, the file is opened at its earlier path, which is the current one
  // unless it was moved. The open button is left out for a resolved new file and for an unresolved
  // deleted one.
  const { filePath, movedFrom = filePath, isNewFile, isDeletedFile, resolved } = change
  const diffs = useDiffs(change)
  const attempt = useUndo(taskId, change.changes)
  const { undo, isUndoing, outcome, mayReplace } = attempt
  // Before any try the outcome is undefined and this is false; a try that leaves something over
  // doesn't count as undone either.
  const isUndone = outcome?.left.length === 0
  // The button undoes all changes together, so a single one without a backup takes it away.
  const canUndo = change.changes.every(({ backupId }) => backupId !== '')
  return (
    <div className="file-diff-card" data-resolved={resolved || undefined}>
      <Fold
        rowKey={`${taskId}:${resolved ? 'resolved' : 'pending'}:${filePath}`}
        label={
          <>
            <FileLangBadge filePath={filePath} />
            <span className="file-name" title={filePath}>
              {changedName(change)}
            </span>
            <span className="file-status" data-new={isNewFile || undefined}>
              ({isUndone ? '已撤销' : resolved ? '已处理' : changeKind(change)})
            </span>
            <LineCounts diffs={diffs} />
            <small className="file-toggle" />
          </>
        }
        aside={
          <>
            {!resolved && canUndo && !mayReplace && (
              <IconButton
                icon="RotateCcw"
                size={14}
                label={isUndoing ? '撤销中…' : '撤销此修改'}
                disabled={isUndoing}
                onClick={() => undo()}
              />
            )}
            {(resolved ? !isNewFile : !isDeletedFile) && (
              <IconButton
                icon="ExternalLink"
                size={14}
                label="打开文件"
                onClick={() => openOutside(resolved ? movedFrom : filePath)}
              />
            )}
          </>
        }
      >
        {() => (
          <>
            {!resolved && <BackupNotes change={change} />}
            {diffs.map((diff, at) => (
              <DiffView key={at} diff={diff} />
            ))}
          </>
        )}
      </Fold>
      {outcome && (
        <p className="file-note">
          {isUndone && '已恢复到修改前的版本'}
          <UndoResult {...attempt} />
        </p>
      )}
    </div>
  )
}

/** Shows how many versions of the file can be restored, if there are several. */
function BackupNotes({ change: { taskBackupCount, historyBackupCount } }: { change: MergedFileChange }) {
  // One backup in this task and none from before need no note. With 3 and 0, only the first part
  // is shown.
  if (taskBackupCount <= 1 && historyBackupCount <= 0) return null
  return (
    <p className="file-note">
      {taskBackupCount > 1 && <span>本次任务可撤销 {taskBackupCount} 次</span>}
      {historyBackupCount > 0 && <span>更早任务版本 {historyBackupCount} 个</span>}
    </p>
  )
}

/**
 * Returns the combined diff of all changes to a file, which the main process computes from the backups. Without
 * backups, returns the diff of each change.
 */
function useDiffs({ filePath, backupId, changes }: MergedFileChange): BackupDiff[] {
  // Undefined means that no answer has come yet, null that there is no combined diff.
  const [whole, setWhole] = useState<BackupDiff | null>()
  const isOne = changes.length === 1
  const lastId = changes.at(-1)?.backupId ?? ''
  useEffect(() => {
    // A single change already carries its whole diff, so the host isn't asked.
    if (isOne) return
    // Cleared when the file or the backups change or the card goes away, so that a late answer
    // can't replace a newer one.
    let isWanted = true
    // A failed call ends as null, like an answer without a diff. Until an answer arrives, an
    // earlier combined diff stays visible.
    void hostApi.agent
      .getFileDiff(filePath, backupId, lastId)
      .catch(() => null)
      .then((diff) => isWanted && setWhole(diff))
    return () => void (isWanted = false)
  }, [isOne, filePath, backupId, lastId])
  // For three changes without a combined diff, this gives three separate diffs, and the line
  // counts are taken from those.
  if (isOne || whole === null) return changes.map(({ diff }) => diff)
  return whole ? [whole] : []
}
