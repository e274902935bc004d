import { connectionDialog } from '../../../../shared/models/connectionDialog'
import type { AgentTask } from '../../../stores/tasks/agentTask'
import { Button } from '../../controls/Button'
import { tryAgain } from '../sending/tryAgain'
import { reasonOf } from '../transcript/run/outcome'
import { Unfinished } from './Unfinished'
import { resumeFromCheckpoint, useResumable } from './useResumable'

/** The foot of a task that failed or was stopped. */
export function UnfinishedTask({ task, isLast }: { task: AgentTask; isLast: boolean }) {
  const { id, conversationId = '', status, goal } = task
  const resumable = useResumable(isLast ? conversationId : '')
  const end =
    status === 'cancelled'
      ? { status: 'cancelled' as const, title: '已停止' }
      : { status: 'error' as const, title: '没有完成', reason: reasonOf(task) }
  const isReady = !end.reason?.includes(connectionDialog)
  return (
    <Unfinished {...end} isLast={isLast}>
      {resumable?.taskId === id && (
        <Button kind={isReady ? 'primary' : 'plain'} onClick={() => resumeFromCheckpoint(conversationId)}>
          继续
        </Button>
      )}
      <Button onClick={() => tryAgain(conversationId, goal)}>重新开始</Button>
    </Unfinished>
  )
}
