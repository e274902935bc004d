import { useEffect, useState, type ReactNode } from 'react'
import { useShallow } from 'zustand/shallow'
import { useConversationStore } from '../../../../stores/conversations/conversationStore'
import { isWaitingForUser, type AgentTask } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/buttons/Button'
import { Card } from '../../../controls/layout/Card'
import { selectConversation } from '../../state/chatStore'
import { approvalStyle, useSeenApprovals } from './ApprovalRow'
import { ToolApproval } from './ToolApproval'

const DELAY_MS = 300

/** Shows the questions and approvals that aren't visible in the open conversation, so that none times out unnoticed. */
export function OpenRequests({ activeId }: { activeId: string }) {
  const waiting = useTaskStore(useShallow(({ tasks }) => tasks.filter(isWaitingForUser)))
  const seen = useSeenApprovals()
  // The one that times out first is at the top, so that a new one doesn't move the others.
  const unseen = waiting
    .toReversed()
    .filter(
      ({ conversationId, prompts = [], approvals = [] }) =>
        (prompts.length > 0 && conversationId !== activeId) ||
        approvals.some(({ approvalId }) => !seen[approvalId]),
    )
  if (unseen.length === 0) return null
  return (
    <div className="open-requests">
      {unseen.map((task) => (
        <Delayed key={task.id}>
          <OpenRequest task={task} isElsewhere={task.conversationId !== activeId} />
        </Delayed>
      ))}
    </div>
  )
}

/** Renders its children after a short delay, because a new request may become visible in the transcript. */
function Delayed({ children }: { children: ReactNode }) {
  const [isDue, setDue] = useState(false)
  useEffect(() => {
    const timer = setTimeout(setDue, DELAY_MS, true)
    return () => clearTimeout(timer)
  }, [])
  return isDue && children
}

function OpenRequest({ task, isElsewhere }: { task: AgentTask; isElsewhere: boolean }) {
  const { conversationId = '', title, approvals = [] } = task
  const name = useConversationStore(
    ({ summaries }) => summaries?.find(({ id }) => id === conversationId)?.title,
  )
  const [approval] = approvals
  const place = isElsewhere && (
    <div className="open-request-place">
      <span>
        「{name ?? title}」{!approval && '在等你回答'}
      </span>
      <Button kind="quiet" onClick={() => selectConversation(conversationId)}>
        去看看
      </Button>
    </div>
  )
  return (
    <div className="open-request">
      {approval ? (
        <Card {...approvalStyle(approval)}>
          {place}
          <ToolApproval key={approval.approvalId} approval={approval} />
        </Card>
      ) : (
        place
      )}
    </div>
  )
}
