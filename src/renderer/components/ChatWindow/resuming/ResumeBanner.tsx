/*
 * Shows a bar with the goal of a resumable task and buttons to give it up or go on. Giving up
 * clears the checkpoint, while going on starts from it.
 */
import { taskIdOf } from '../../../../shared/conversation'
import { useConversationStore } from '../../../stores/conversations/conversationStore'
import { checkpointStore } from '../../../stores/tasks/checkpointStore'
import { Button } from '../../controls/buttons/Button'
import { resumeFromCheckpoint, useResumable } from './useResumable'
import './resumeBanner.css'

/** Offers to resume the unfinished task of a conversation, unless it is the last one and offers that itself. */
export function ResumeBanner({ conversationId }: { conversationId: string }) {
  const task = useResumable(conversationId)
  // The selector returns an id, not the message, so new text in the last message doesn't render
  // the banner again.
  const lastTaskId = useConversationStore(({ opened }) => {
    const last = opened[conversationId]?.messages.at(-1)
    return last && taskIdOf(last)
  })
  // If the conversation isn't opened, there is no last task id and the banner can show.
  if (!task || task.taskId === lastTaskId) return null
  return (
    <div className="resume-banner">
      <span title={task.goal}>可以接着做：{task.goal}</span>
      <Button kind="quiet" onClick={() => checkpointStore.clear(task.id)}>
        放弃
      </Button>
      <Button onClick={() => resumeFromCheckpoint(conversationId, task.id)}>继续</Button>
    </div>
  )
}
