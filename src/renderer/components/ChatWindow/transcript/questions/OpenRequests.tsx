import { useEffect, useState, type ReactNode } from 'react'
import { useShallow } from 'zustand/shallow'
import { useConversationStore } from '../../../../stores/conversations/conversationStore'
import { isWaitingForUser, type AgentTask } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/buttons/Button'
import { Card } from '../../../controls/layout/Card'
import { selectConversation } from '../../state/chatStore'
import { lookOf, useSeenApprovals } from './ApprovalRow'
import { ToolApproval } from './ToolApproval'

const MOMENT_MS = 300

/** What waits for the user and can't be seen in the open conversation: nothing runs out of time unseen. */
export function OpenRequests({ activeId }: { activeId: string }) {
  const waiting = useTaskStore(useShallow(({ tasks }) => tasks.filter(isWaitingForUser)))
  const seen = useSeenApprovals()
  // The first to run out of time stands first, and a new one moves none under the pointer.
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
        <AfterAMoment key={task.id}>
          <OpenRequest task={task} isElsewhere={task.conversationId !== activeId} />
        </AfterAMoment>
      ))}
    </div>
  )
}

/** A new request's own row takes a moment to be seen. */
function AfterAMoment({ children }: { children: ReactNode }) {
  const [isDue, setDue] = useState(false)
  useEffect(() => {
    const timer = setTimeout(setDue, MOMENT_MS, true)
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
        <Card {...lookOf(approval)}>
          {place}
          <ToolApproval key={approval.approvalId} approval={approval} />
        </Card>
      ) : (
        place
      )}
    </div>
  )
}
