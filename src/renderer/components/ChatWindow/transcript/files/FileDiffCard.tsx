import { useEffect, useState } from 'react'
import type { BackupDiff } from '../../../../../shared/agent/work'
import { Button, IconButton } from '../../../controls/Button'
import { Fold } from '../Fold'
import { DiffView, LineCounts } from './DiffView'
import { FileLangBadge } from './FileLangBadge'
import { fileNameOf } from './languageBadge'
import type { MergedFileChange } from './mergeFileChangesByPath'
import { useUndo } from './useUndo'

/** A file that a task has changed: one line, which unfolds to what became of it, and takes all of it back. */
export function FileDiffCard({ taskId, change }: { taskId: string; change: MergedFileChange }) {
  const { filePath, backupId, isNewFile, isDeletedFile, resolved } = change
  const diffs = useDiffs(change)
  const { undo, isUndoing, canUndo, error, mayReplace, undone } = useUndo(taskId, change.changes)
  const [problem, setProblem] = useState<string>()
  const open = async () => {
    const answer = await hostApi.workspace.openFile(filePath)
    setProblem(answer.success ? undefined : answer.error)
  }
  const status = resolved
    ? undone
      ? '已撤销'
      : '已处理'
    : isDeletedFile
      ? '删除'
      : isNewFile
        ? '新增'
        : '修改'
  return (
    <div className="file-diff-card" data-resolved={resolved || undefined}>
      <Fold
        rowKey={`${taskId}:${resolved ? 'resolved' : 'pending'}:${filePath}`}
        label={
          <>
            <FileLangBadge filePath={filePath} />
            <span className="file-name" title={filePath}>
              {fileNameOf(filePath)}
            </span>
            <span className="file-status" data-new={isNewFile || undefined}>
              ({status})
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
                onClick={undo}
              />
            )}
            {(resolved ? !isNewFile : !isDeletedFile) && (
              <IconButton icon="ExternalLink" size={14} label="打开文件" onClick={open} />
            )}
          </>
        }
      >
        {() => (
          <>
            <BackupNotes change={change} />
            {diffs.map((diff, at) => (
              <DiffView key={at} diff={diff} />
            ))}
          </>
        )}
      </Fold>
      {mayReplace && (
        <p className="file-note">
          此后文件又有改动
          <Button kind="quiet" title="恢复这个任务修改之前的内容；现在的内容会另存一份" onClick={undo}>
            仍要恢复
          </Button>
        </p>
      )}
      {undone && (
        <p className="file-note" key={backupId}>
          已恢复到修改前的版本
          {undone.kept && (
            <Button kind="quiet" onClick={() => hostApi.workspace.reveal(undone.kept!)}>
              查看被替换的内容
            </Button>
          )}
        </p>
      )}
      {(error ?? problem) && <p role="alert">{error ?? problem}</p>}
    </div>
  )
}

/** How often the file can be taken back, when that is more than once. */
function BackupNotes({ change }: { change: MergedFileChange }) {
  const { taskBackupCount, historyBackupCount } = change
  return (
    <p className="file-note">
      {taskBackupCount > 1 && <span>本次任务可撤销 {taskBackupCount} 次</span>}
      {historyBackupCount > 0 && <span>更早任务版本 {historyBackupCount} 个</span>}
    </p>
  )
}

/**
 * What became of a file by all changes together, which the main process alone can tell. Once its copies are gone, what
 * each of the changes did.
 */
function useDiffs({ filePath, backupId, changes }: MergedFileChange): BackupDiff[] {
  const [whole, setWhole] = useState<BackupDiff | null>()
  const isOne = changes.length === 1
  const lastId = changes.at(-1)?.backupId ?? ''
  useEffect(() => {
    if (isOne) return
    let isWanted = true
    hostApi.agent
      .getFileDiff(filePath, backupId, lastId)
      .catch(() => null)
      .then((diff) => isWanted && setWhole(diff))
    return () => void (isWanted = false)
  }, [isOne, filePath, backupId, lastId])
  if (isOne || whole === null) return changes.map(({ diff }) => diff)
  return whole ? [whole] : []
}
