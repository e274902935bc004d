/*
 * Loads the checkpoints that can be resumed when the dialog opens, and again after each deletion.
 * The list on screen is therefore what the store holds, not a local copy with items taken out.
 * Deleting one and deleting all share the same path, but only the latter asks first. Resuming
 * leaves the dialog and continues in the conversation to which the checkpoint belongs.
 */
import { useEffect, useState } from 'react'
import { useConversationStore } from '../../../stores/conversations/conversationStore'
import { checkpointStore, type ListedCheckpoint } from '../../../stores/tasks/checkpointStore'
import { Button } from '../../controls/buttons/Button'
import { EmptyState } from '../../controls/lists/EmptyState'
import { askIfSure } from '../../controls/overlays/ask'
import { Dialog } from '../../controls/overlays/Dialog'
import { Spinner } from '../../controls/Spinner'
import { resumeFromCheckpoint } from '../resuming/useResumable'
import { selectConversation } from '../state/chatStore'
import { dayAndTime } from './dayAndTime'
import './runs.css'

/** Lists interrupted tasks of all conversations, and lets the user resume or delete them. */
export function CheckpointManagerDialog({ onClose }: { onClose(): void }) {
  // Undefined means still loading and shows the spinner; an empty list shows the hint that there
  // are none.
  const [checkpoints, setCheckpoints] = useState<ListedCheckpoint[]>()
  useEffect(() => void loadResumableTasks().then(setCheckpoints), [])
  const remove = async (ids: string[]) => {
    // The checkpoints are cleared one after another, and the list is read again only after the
    // last.
    for (const id of ids) await checkpointStore.clear(id)
    setCheckpoints(await loadResumableTasks())
  }
  const removeAll = async (all: ListedCheckpoint[]) => {
    const title = `确定清空全部 ${all.length} 个断点吗？此操作不可恢复。`
    if (await askIfSure(title, '清空')) await remove(all.map(({ id }) => id))
  }
  const resume = async ({ id, conversationId }: ListedCheckpoint) => {
    onClose()
    // The task resumes only if its conversation could be selected. The dialog is closed by then in
    // either case.
    if (await selectConversation(conversationId)) await resumeFromCheckpoint(conversationId, id)
  }
  return (
    <Dialog
      title="任务断点管理"
      width={600}
      onClose={onClose}
      footer={
        checkpoints &&
        checkpoints.length > 0 && (
          <Button isDanger onClick={() => void removeAll(checkpoints)}>
            清空全部
          </Button>
        )
      }
    >
      {!checkpoints && <Spinner />}
      {checkpoints?.length === 0 && (
        <EmptyState title="暂无断点" hint="任务运行中崩溃或中断时才会留下断点，可从此处恢复或清理" />
      )}
      <ul className="checkpoints">
        {checkpoints?.map((checkpoint) => (
          <li key={checkpoint.id}>
            <span>
              {checkpoint.goal || '（无目标描述）'}
              <small>{dayAndTime.format(checkpoint.savedAt)}</small>
            </span>
            <Button title="在它的对话中恢复该任务" onClick={() => void resume(checkpoint)}>
              继续
            </Button>
            <Button kind="quiet" isDanger title="删除该断点" onClick={() => void remove([checkpoint.id])}>
              删除
            </Button>
          </li>
        ))}
      </ul>
    </Dialog>
  )
}

/** Returns the resumable tasks of the user's own conversations that aren't running now. */
async function loadResumableTasks(): Promise<ListedCheckpoint[]> {
  const { taskIds } = await hostApi.agent.listRunning()
  // While the summaries aren't loaded the set is empty, so no checkpoint is listed.
  const own = new Set(useConversationStore.getState().summaries?.map(({ id }) => id))
  return (await checkpointStore.list()).filter(
    ({ conversationId, taskId }) => own.has(conversationId) && !taskIds.includes(taskId),
  )
}
