import { useState } from 'react'
import { resolveFileChange, type TaskFileChange } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/Button'
import { lineDiff } from '../../../../../shared/agent/lineDiff'

const MOST_LINES = 400

export function ChangeCount({ change }: { change: TaskFileChange }) {
  const { added, removed } = lineDiff(change.diff)
  return (
    <span className="change-count" data-undone={change.resolved || undefined}>
      {added > 0 && <ins>+{added}</ins>}
      {removed > 0 && <del>−{removed}</del>}
    </span>
  )
}

export function ChangedLines({ change }: { change: TaskFileChange }) {
  const { lines } = lineDiff(change.diff)
  return (
    <pre className="changed-lines">
      {lines.slice(0, MOST_LINES).map(({ sign, text }, at) => (
        <div key={at} data-sign={sign}>
          {text || ' '}
        </div>
      ))}
      {lines.length > MOST_LINES && <div>…还有 {lines.length - MOST_LINES} 行</div>}
    </pre>
  )
}

/** A file's newest change can be taken back. When others changed the same place since, the button asks first. */
export function UndoButton({ taskId, change }: { taskId: string; change: TaskFileChange }) {
  const [refusal, setRefusal] = useState<{ error: string; changedSince?: true }>()
  const [kept, setKept] = useState<string>()
  const isNewest = useTaskStore(({ tasks }) => newestChangeOf(change.filePath, tasks) === change)
  if (change.resolved)
    return (
      <>
        <span className="change-undone">已撤销</span>
        {kept && (
          <Button kind="quiet" onClick={() => hostApi.workspace.reveal(kept)}>
            查看被替换的内容
          </Button>
        )}
      </>
    )
  if (!isNewest) return null
  const mayReplace = refusal?.changedSince ?? false
  const undo = async () => {
    const answer = await hostApi.agent.undoFileChangeTo(change.filePath, change.backupId, mayReplace)
    if (!answer.success) return setRefusal(answer)
    setKept(answer.undone.kept)
    useTaskStore.getState().changeTask(taskId, (task) => resolveFileChange(task, change))
  }
  if (mayReplace)
    return (
      <>
        <span className="change-undone">此后文件又有改动</span>
        <Button kind="quiet" title="恢复这次修改之前的内容；现在的内容会另存一份" onClick={undo}>
          仍要恢复
        </Button>
      </>
    )
  return (
    <Button kind="quiet" title={refusal?.error ?? '恢复这次修改之前的内容'} onClick={undo}>
      {refusal ? '无法撤销' : '撤销'}
    </Button>
  )
}

function newestChangeOf(
  path: string,
  tasks: { fileChanges?: TaskFileChange[] }[],
): TaskFileChange | undefined {
  for (const { fileChanges } of tasks) {
    const change = fileChanges?.findLast(({ filePath, resolved }) => filePath === path && !resolved)
    if (change) return change
  }
  return undefined
}
