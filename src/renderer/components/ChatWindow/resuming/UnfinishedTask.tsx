import { connectionDialog } from '../../../../shared/models/connectionDialog'
import type { AgentTask } from '../../../stores/tasks/agentTask'
import { Button } from '../../controls/buttons/Button'
import { sendMessage } from '../sending/sendMessage'
import { tryAgain } from '../sending/tryAgain'
import { lastText, endMessage } from '../../../stores/tasks/outcome'
import { Unfinished } from './Unfinished'
import { useResumable } from './useResumable'

/** The foot of a task that failed, was stopped or needs an answer; nothing for any other. */
export function UnfinishedTask({ task, isLast }: { task: AgentTask; isLast: boolean }) {
  const { id, conversationId = '', roleIds } = task
  const resumable = useResumable(isLast ? conversationId : '')
  const end = endMessage(task)
  if (!end) return null
  if (end.status === 'waiting') {
    if (isLast) return <Unfinished {...end} isLast />
    // The reply to a question says nothing without it.
    return lastText(task)?.includes(end.reason) ? null : (
      <Unfinished {...end} title="当时在问" isLast={false} />
    )
  }
  const isReady = !end.reason?.includes(connectionDialog)
  /** What a single agent has given up goes on with a new task, which knows of this one. */
  const goOn =
    resumable?.taskId !== id && // else the banner above the conversation offers it
    !roleIds &&
    task.result &&
    !task.error &&
    (() => sendMessage(conversationId, { text: '继续' }))
  return (
    <Unfinished {...end} isLast={isLast}>
      {goOn && (
        <Button kind={isReady ? 'primary' : 'plain'} onClick={goOn}>
          继续
        </Button>
      )}
      <Button onClick={() => tryAgain(task)}>重新开始</Button>
    </Unfinished>
  )
}
