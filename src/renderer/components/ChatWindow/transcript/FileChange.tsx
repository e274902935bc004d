/*
 * Shows one recorded file change as line counts, as a shortened list of changed lines, and as an
 * undo button. Counts and lines both come from running lineDiff over the same diff text. The
 * button first asks the host to restore the file, and only after a success records the undo in the
 * task store.
 */
import { useState } from 'react'
import { withFileUndone, type TaskFileChange } from '../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'
import { Button } from '../../controls/Button'
import { lineDiff } from './lineDiff'

/**
 * Each line becomes its own element, so a very long diff is cut here and the rest is only counted:
 * 450 lines give 400 and a note about 50.
 */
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

/** Undoing takes back a file's newest change, so only that one offers it. */
export function UndoButton({ taskId, change }: { taskId: string; change: TaskFileChange }) {
  const [problem, setProblem] = useState('')
  // Compares by identity, so the change must be the very object held in the store; a copy would
  // never get a button.
  const isNewest = useTaskStore(({ tasks }) => newestChangeOf(change.filePath, tasks) === change)
  if (change.resolved) return <span className="change-undone">已撤销</span>
  if (!isNewest) return null
  const undo = async () => {
    const answer = await hostApi.agent.undoFileChange(change.filePath)
    // On failure the store stays as it was, and the error becomes the tooltip of a button that can
    // be pressed again.
    if (!answer.success) return setProblem(answer.error)
    useTaskStore.getState().changeTask(taskId, (task) => withFileUndone(task, change))
  }
  return (
    <Button kind="quiet" title={problem || '恢复这次修改之前的内容'} onClick={undo}>
      {problem ? '无法撤销' : '撤销'}
    </Button>
  )
}

function newestChangeOf(
  path: string,
  tasks: { fileChanges?: TaskFileChange[] }[],
): TaskFileChange | undefined {
  // The first task in the given order with an unresolved change to the path wins, and within it
  // the last such change.
  for (const { fileChanges } of tasks) {
    const change = fileChanges?.findLast(({ filePath, resolved }) => filePath === path && !resolved)
    if (change) return change
  }
  return undefined
}
