import { useEffect, useState } from 'react'
import { connectionDialog } from '../../../../../shared/models/connectionDialog'
import { sendPageEvent } from '../../../../pageEvents'
import { folderOf, isOver, type AgentTask } from '../../../../stores/tasks/agentTask'
import { checkpointStore } from '../../../../stores/tasks/checkpointStore'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/Button'
import { reasonOf } from './outcome'
import { FileChangesPanel } from '../files/FileChangesPanel'
import { RunFiles } from '../files/RunFiles'
import { runTask } from '../../sending/runTask'
import { tryAgain } from '../../sending/tryAgain'

/** The foot of a task: what it is doing, and afterwards what came of it. */
export function RunEnd({ taskId, isLast }: { taskId: string; isLast: boolean }) {
  const task = useTaskStore(({ tasks }) => tasks.find(({ id }) => id === taskId))
  if (!task) return null
  if (!isOver(task)) return <Activity task={task} />
  return (
    <>
      <FileChangesPanel taskId={taskId} />
      <RunFiles files={task.files ?? []} folder={folderOf(task)} />
      {task.status !== 'completed' && <Unfinished task={task} isLast={isLast} />}
    </>
  )
}

/** That it goes on is told at the head; here is where the next will stand. */
function Activity({ task: { id, prompts = [], approvals = [], canSkip } }: { task: AgentTask }) {
  if (prompts.length + approvals.length > 0) return null
  return (
    <div className="run-activity">
      <i />
      {canSkip && (
        <Button kind="quiet" title="不等它做完，接着往下做" onClick={() => hostApi.agent.skipStep(id)}>
          跳过
        </Button>
      )}
    </div>
  )
}

/** Says plainly that the task failed or was stopped, and offers the way on. */
function Unfinished({ task, isLast }: { task: AgentTask; isLast: boolean }) {
  const { id, conversationId = '', status, goal } = task
  const reason = status === 'error' ? reasonOf(task) : ''
  const mayGoOn = useMayGoOn(isLast ? conversationId : '', id)
  const goOn = async () => {
    const checkpoint = await checkpointStore.get(conversationId)
    if (checkpoint) void runTask(conversationId, { goal, checkpoint })
  }
  return (
    <div className="run-unfinished" data-status={status} data-past={!isLast || undefined}>
      <span>
        <strong>{status === 'cancelled' ? '已停止' : '没有完成'}</strong>
        {reason}
      </span>
      {isLast && reason.includes(connectionDialog) && (
        <Button kind="primary" onClick={() => sendPageEvent('model:connect')}>
          打开 API 设置
        </Button>
      )}
      {mayGoOn && (
        <Button kind="primary" onClick={goOn}>
          从中断处继续
        </Button>
      )}
      {isLast && <Button onClick={() => tryAgain(conversationId, goal)}>重新开始</Button>}
    </div>
  )
}

/** Whether the conversation's snapshot is of this very task. */
function useMayGoOn(conversationId: string, taskId: string): boolean {
  const [mayGoOn, setMayGoOn] = useState(false)
  useEffect(() => {
    if (!conversationId) return
    let isWanted = true
    void checkpointStore.get(conversationId).then((found) => {
      if (isWanted && found?.taskId === taskId) setMayGoOn(true)
    })
    return () => void (isWanted = false)
  }, [conversationId, taskId])
  return conversationId !== '' && mayGoOn
}
