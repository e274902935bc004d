/*
 * Shows a line for messages that were taken away, with a button that brings them back. Restoring
 * asks about the files first, then exchanges the messages, and finally clears the composer if it
 * still holds the restored text.
 */
import type { WithdrawnPart } from '../../../../../shared/conversation'
import { messageOf } from '../../../../../shared/result'
import { Button } from '../../../controls/buttons/Button'
import { showToast } from '../../../controls/overlays/Toast'
import { isIdle } from '../../sending/canAskModel'
import { askForFiles, restoreMessages } from './actions/restoreMessages'
import { removeFromComposer } from './actions/revertToMessage'
import { useChatStore } from '../../state/chatStore'
import { dayAndTime } from '../../runs/dayAndTime'

/** Offers to restore removed messages, which replaces the messages that follow now. */
export function Withdrawn({ part }: { part: WithdrawnPart }) {
  const { count, isAnswer, withdrawnAt } = part
  const restore = async () => {
    // Read once, so the whole restoration stays with this conversation even if the user opens
    // another meanwhile.
    const { activeId } = useChatStore.getState()
    if (!isIdle(activeId)) return
    try {
      const withFiles = await askForFiles(activeId, part)
      // Null means cancelled, whereas false means messages without files and must go on. The
      // second check is needed because a run may have started while the question was open.
      if (withFiles === null || !isIdle(activeId)) return
      const [first] = await restoreMessages(activeId, part, { withFiles })
      if (first) removeFromComposer(activeId, first)
    } catch (error) {
      showToast(`没有恢复：${messageOf(error)}`)
    }
  }
  return (
    <div className="withdrawn">
      {isAnswer && count === 1 ? '之前的回答' : `之前的 ${count} 条消息`}
      <time>{dayAndTime.format(withdrawnAt)}</time>
      <Button kind="quiet" onClick={restore}>
        恢复
      </Button>
    </div>
  )
}
