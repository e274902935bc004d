import { useEffect, useState } from 'react'
import type { AgentTask } from '../../../stores/tasks/agentTask'
import { checkpointStore } from '../../../stores/tasks/checkpointStore'
import { Button } from '../../controls/Button'
import { runTask } from '../sending/runTask'
import { tryAgain } from '../sending/tryAgain'
import { reasonOf } from '../transcript/run/outcome'
import { Unfinished } from './Unfinished'

/** The foot of a task that failed or was stopped. */
export function UnfinishedTask({ task, isLast }: { task: AgentTask; isLast: boolean }) {
  const { id, conversationId = '', status, goal } = task
  const mayGoOn = useMayGoOn(isLast ? conversationId : '', id)
  const goOn = async () => {
    const checkpoint = await checkpointStore.get(conversationId)
    if (checkpoint) void runTask(conversationId, { goal, checkpoint })
  }
  const end =
    status === 'cancelled'
      ? { status: 'cancelled' as const, title: '已停止' }
      : { status: 'error' as const, title: '没有完成', reason: reasonOf(task) }
  return (
    <Unfinished {...end} isLast={isLast}>
      {mayGoOn && (
        <Button kind="primary" onClick={goOn}>
          从中断处继续
        </Button>
      )}
      <Button onClick={() => tryAgain(conversationId, goal)}>重新开始</Button>
    </Unfinished>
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
