/*
 * Records a vote on an answer in the conversation and reports it to the host. The stored message
 * changes first, and the reports are sent without waiting for their results.
 */
import type { ChatMessage } from '../../../../../../shared/conversation'
import { showToast } from '../../../../controls/overlays/Toast'
import { currentUserKey } from '../../../../../services/session/currentUserKey'
import { changeMessageIn, useConversationStore } from '../../../../../stores/conversations/conversationStore'
import { useChatStore } from '../../../state/chatStore'

const THANKS = { up: '👍 感谢反馈！', down: '👎 感谢反馈，我们会继续改进' }

/** Stores the user's vote on an answer. Voting the same way again removes the vote. */
export function sendMessageFeedback({ id, feedback, content }: ChatMessage, vote: 'up' | 'down'): void {
  const isTakenBack = feedback === vote
  const { activeId } = useChatStore.getState()
  changeMessageIn(activeId, id, (message) => ({
    ...message,
    feedback: isTakenBack ? undefined : vote,
  }))
  const workspacePath = useConversationStore.getState().opened[activeId]?.workspacePath
  const answer = { content, workspacePath, userId: currentUserKey() }
  // Takes back the former vote before a new one is sent. Going from up to down sends up with
  // `isTakenBack` and then down; voting up twice sends just the retraction the second time.
  if (feedback) void hostApi.chat.sendFeedback({ ...answer, type: feedback, isTakenBack: true })
  if (isTakenBack) return
  showToast(THANKS[vote])
  void hostApi.chat.sendFeedback({ ...answer, type: vote })
}
