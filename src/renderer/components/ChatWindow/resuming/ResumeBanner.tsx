import { checkpointStore } from '../../../stores/tasks/checkpointStore'
import { Button } from '../../controls/buttons/Button'
import { resumeFromCheckpoint, useResumable } from './useResumable'
import './resumeBanner.css'

/** Offers to resume the unfinished task of a conversation. */
export function ResumeBanner({ conversationId }: { conversationId: string }) {
  const task = useResumable(conversationId)
  if (!task) return null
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
