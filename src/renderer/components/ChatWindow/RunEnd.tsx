/*
 * Renders the end of one task, looked up by its ID in the task store. Until the task is over there
 * is just a status line; then come its files, a notice unless it completed, and its figures. The
 * notice reads the stored checkpoint of the conversation to offer going on from there, and both of
 * its buttons start work through `runTask`.
 */
import { useEffect, useState } from 'react'
import type { TaskCheckpoint } from '../../../shared/agent/records'
import type { GeneratedFile } from '../../../shared/agent/work'
import { isOver, type AgentTask } from '../../stores/agentTasks'
import { checkpointStore } from '../../stores/checkpointStore'
import { useTaskStore } from '../../stores/useTaskStore'
import { Icon } from '../../theme/Icon'
import { reasonOf } from './outcome'
import { runTask } from './runTask'
import { countText, plain, spanText } from './texts'

/**
 * The limit counts rows, including the one that unfolds the rest: 6 files are all listed, but of 7
 * only 5 are, followed by a button for the other 2. So that button never stands for a single file.
 */
const MOST_FILES = 6

/** The foot of a task: what it is doing, and afterwards what came of it. */
export function RunEnd({ taskId, isLast }: { taskId: string; isLast: boolean }) {
  const task = useTaskStore(({ tasks }) => tasks.find(({ id }) => id === taskId))
  if (!task) return null
  if (!isOver(task)) return <Activity task={task} />
  return (
    <>
      <Files files={task.files ?? []} />
      {task.status !== 'completed' && <Unfinished task={task} isLast={isLast} />}
      <Figures task={task} />
    </>
  )
}

/** While a card asks for an answer, nothing else goes on. */
function Activity({ task: { prompts = [], approvals = [], statusMessage = '' } }: { task: AgentTask }) {
  // Returning nothing here leaves the waiting card as the only sign of what the task needs.
  if (prompts.length + approvals.length > 0) return null
  return (
    <p className="run-activity" role="status">
      {plain(statusMessage) || '正在准备…'}
    </p>
  )
}

function Files({ files }: { files: GeneratedFile[] }) {
  const [isWhole, setWhole] = useState(false)
  const [problem, setProblem] = useState('')
  if (files.length === 0) return null
  const open = async (path: string) => {
    const answer = await hostApi.workspace.openFile(path)
    // A success also clears the message left by an earlier failure.
    setProblem(answer.success ? '' : answer.error)
  }
  const shown = isWhole || files.length <= MOST_FILES ? files : files.slice(0, MOST_FILES - 1)
  return (
    <ul className="run-files">
      {shown.map(({ name, path }) => (
        <li key={path}>
          <Icon name="File" size={14} />
          <span title={path}>{name}</span>
          <button type="button" onClick={() => open(path)}>
            打开
          </button>
          <button type="button" onClick={() => hostApi.workspace.reveal(path)}>
            在文件夹中显示
          </button>
        </li>
      ))}
      {shown.length < files.length && (
        <li>
          <button type="button" onClick={() => setWhole(true)}>
            还有 {files.length - shown.length} 个文件
          </button>
        </li>
      )}
      {problem && <li role="alert">{problem}</li>}
    </ul>
  )
}

/** Says plainly that the task failed or was stopped, and offers the way on. */
function Unfinished({ task, isLast }: { task: AgentTask; isLast: boolean }) {
  const { id, conversationId = '', status, goal } = task
  // Hooks can't be called conditionally, so a task that isn't the last passes an empty ID, which
  // turns the lookup off.
  const checkpoint = useCheckpoint(isLast ? conversationId : '', id)
  return (
    <div className="run-unfinished" data-status={status} data-past={!isLast || undefined}>
      <span>
        <strong>{status === 'cancelled' ? '已停止' : '任务没有完成'}</strong>
        {status === 'error' && reasonOf(task)}
      </span>
      {checkpoint && (
        <button
          type="button"
          className="primary"
          onClick={() => runTask(conversationId, { goal: checkpoint.goal || goal, checkpoint })}
        >
          从中断处继续
        </button>
      )}
      {isLast && (
        <button type="button" onClick={() => runTask(conversationId, { goal })}>
          重新开始
        </button>
      )}
    </div>
  )
}

/** The snapshot of this very task, if it can go on. */
function useCheckpoint(conversationId: string, taskId: string): TaskCheckpoint | undefined {
  const [checkpoint, setCheckpoint] = useState<TaskCheckpoint>()
  useEffect(() => {
    // The empty ID means that no checkpoint is wanted.
    if (!conversationId) return
    let isWanted = true
    void checkpointStore.get(conversationId).then((found) => {
      // Checkpoints are fetched by conversation, so the one found may belong to another task.
      // Going on from it here would continue the wrong work.
      if (isWanted && found?.taskId === taskId) setCheckpoint(found)
    })
    // An answer that arrives after unmounting or for earlier IDs is ignored.
    return () => void (isWanted = false)
  }, [conversationId, taskId])
  // The state outlives a change to an empty ID, so a snapshot read while this task was the last
  // has to be hidden once it no longer is.
  return conversationId ? checkpoint : undefined
}

/**
 * The time comes from the pipeline's own total if there is one, even if it is 0; otherwise it is
 * the span between creation and last update, so 1000 and 61000 give 60000 ms.
 */
function Figures({
  task: { result, status, tokenUsage, pipelineStats, createdAt, updatedAt },
}: {
  task: AgentTask
}) {
  const [isCopied, setCopied] = useState(false)
  const copy = async () => {
    // If the clipboard refuses, this throws and the label doesn't change to "copied".
    await navigator.clipboard.writeText(result ?? '')
    setCopied(true)
  }
  return (
    <footer className="run-figures">
      {status === 'completed' && result && (
        <button type="button" onClick={copy}>
          {isCopied ? '已复制' : '复制'}
        </button>
      )}
      <span>{spanText(pipelineStats?.totalDurationMs ?? updatedAt - createdAt)}</span>
      {tokenUsage && (
        <span title={`输入 ${tokenUsage.prompt} · 输出 ${tokenUsage.completion}`}>
          {countText(tokenUsage.total)} tokens
        </span>
      )}
    </footer>
  )
}
