import { useMemo, useState } from 'react'
import type { TaskFileChange } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Icon } from '../../../../theme/Icon'
import { Button } from '../../../controls/Button'
import { Fold } from '../Fold'
import { FileDiffCard } from './FileDiffCard'
import { mergeFileChangesByPath } from './mergeFileChangesByPath'
import './files.css'

const FILES_AT_ONCE = 30
const NO_CHANGES: TaskFileChange[] = []

/** All files that a task has changed, each with its undo. */
export function FileChangesPanel({ taskId }: { taskId: string }) {
  const task = useTaskStore(({ tasks }) => tasks.find(({ id }) => id === taskId))
  const changes = task?.fileChanges ?? NO_CHANGES
  const [most, setMost] = useState(FILES_AT_ONCE)
  const { pending, resolved } = useMemo(
    () => ({
      pending: mergeFileChangesByPath(changes.filter((change) => !change.resolved)),
      resolved: mergeFileChangesByPath(changes.filter((change) => change.resolved)),
    }),
    [changes],
  )
  const files = [...pending, ...resolved]
  if (files.length === 0) return null
  return (
    <Fold
      rowKey={`${taskId}:files`}
      className="file-changes"
      isOpenAtFirst={task?.status !== 'completed'} // then its files are listed below
      label={
        <>
          <Icon name="FileCode" size={14} />
          <span>文件修改{pending.length > 0 && `（${pending.length} 项待处理）`}</span>
        </>
      }
    >
      {() => (
        <>
          {files.slice(0, most).map((change) => (
            <FileDiffCard key={`${change.filePath}:${change.resolved}`} taskId={taskId} change={change} />
          ))}
          {files.length > most && (
            <Button kind="quiet" onClick={() => setMost(most + 4 * FILES_AT_ONCE)}>
              还有 {files.length - most} 个文件
            </Button>
          )}
        </>
      )}
    </Fold>
  )
}
