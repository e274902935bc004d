import { useEffect, useState } from 'react'
import type { TaskCheckpoint } from '../../../shared/agent/records'
import type { GeneratedFile } from '../../../shared/agent/work'
import { isOver, type AgentTask } from '../../stores/agentTasks'
import { checkpointStore } from '../../stores/checkpointStore'
import { useTaskStore } from '../../stores/useTaskStore'
import { Icon } from '../../theme/Icon'
import { runTask } from './runTask'
import { countText, plain, spanText } from './texts'

/** The foot of a task: what it is doing, and afterwards what came of it. */
export function RunEnd({ taskId, isLast }: { taskId: string; isLast: boolean }) {
  const task = useTaskStore(({ tasks }) => tasks.find(({ id }) => id === taskId))
  if (!task) return null
  if (!isOver(task)) return <Activity task={task} />
  return (
    <>
      {task.files?.map((file) => (
        <FileRow key={file.path} file={file} />
      ))}
      {task.status !== 'completed' && <Unfinished task={task} isLast={isLast} />}
      <Figures task={task} />
    </>
  )
}

function Activity({ task }: { task: AgentTask }) {
  const isAsking = (task.prompts?.length ?? 0) + (task.approvals?.length ?? 0) > 0
  const message = isAsking ? '等待你的回答' : plain(task.statusMessage ?? '') || '正在准备…'
  return (
    <p className="run-activity" role="status" data-asking={isAsking || undefined}>
      {message}
    </p>
  )
}

function FileRow({ file: { name, path } }: { file: GeneratedFile }) {
  return (
    <div className="run-file">
      <Icon name="File" size={14} />
      <span title={path}>{name}</span>
      <button type="button" onClick={() => hostApi.workspace.openFile(path)}>
        打开
      </button>
      <button type="button" onClick={() => hostApi.workspace.reveal(path)}>
        在文件夹中显示
      </button>
    </div>
  )
}

/** Says plainly that the task failed or was stopped, and offers the way on. */
function Unfinished({ task, isLast }: { task: AgentTask; isLast: boolean }) {
  const { id, conversationId = '', status, error, goal } = task
  const checkpoint = useCheckpoint(isLast ? conversationId : '', id)
  return (
    <div className="run-unfinished" data-status={status} role="alert">
      <span>
        <strong>{status === 'cancelled' ? '已停止' : '任务没有完成'}</strong>
        {status === 'error' && error}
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
    if (!conversationId) return
    let isWanted = true
    void checkpointStore.get(conversationId).then((found) => {
      if (isWanted && found?.taskId === taskId) setCheckpoint(found)
    })
    return () => void (isWanted = false)
  }, [conversationId, taskId])
  return conversationId ? checkpoint : undefined
}

function Figures({
  task: { result, status, tokenUsage, pipelineStats, createdAt, updatedAt },
}: {
  task: AgentTask
}) {
  const [isCopied, setCopied] = useState(false)
  const copy = async () => {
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
