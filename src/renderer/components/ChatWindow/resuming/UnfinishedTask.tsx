import { connectionDialog } from '../../../../shared/models/connectionDialog'
import type { AgentTask } from '../../../stores/tasks/agentTask'
import { Button } from '../../controls/buttons/Button'
import { sendMessage } from '../sending/sendMessage'
import { retryTask } from '../sending/retryTask'
import { lastText, endMessage } from '../../../stores/tasks/outcome'
import { Unfinished } from './Unfinished'
import { resumeFromCheckpoint, useResumable } from './useResumable'

/** The last row of a task that failed, was stopped or waits for an answer. Renders nothing for other tasks. */
export function UnfinishedTask({ task, isLast }: { task: AgentTask; isLast: boolean }) {
  const { id, conversationId = '' } = task
  const resumable = useResumable(isLast ? conversationId : '')
  const end = endMessage(task)
  if (!end) return null
  if (end.status === 'waiting') {
    if (isLast) return <Unfinished {...end} isLast />
    // Show the question again, so that the user's reply below it makes sense.
    return lastText(task)?.includes(end.reason) ? null : (
      <Unfinished {...end} title="当时在问" isLast={false} />
    )
  }
  const isReady = !end.reason?.includes(connectionDialog)
  /** Resumes the task, or starts a new one that knows about it when a single agent has given up. */
  const goOn =
    resumable?.taskId === id
      ? () => resumeFromCheckpoint(conversationId, resumable.id)
      : task.result && !task.error && (() => sendMessage(conversationId, { text: '继续' }))
  return (
    <Unfinished {...end} isLast={isLast}>
      {goOn && (
        <Button kind={isReady ? 'primary' : 'plain'} onClick={goOn}>
          继续
        </Button>
      )}
      <Button onClick={() => retryTask(task)}>重新开始</Button>
    </Unfinished>
  )
}
