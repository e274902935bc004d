import { useEffect, useState, type ReactNode } from 'react'
import { useShallow } from 'zustand/shallow'
import type { PendingToolApproval } from '../../../../../shared/agent/work'
import { useConversationStore } from '../../../../stores/conversations/conversationStore'
import { isWaitingForUser, type AgentTask } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/buttons/Button'
import { Card } from '../../../controls/layout/Card'
import { selectConversation } from '../../state/chatStore'
import { approvalStyle, useSeenApprovals } from './ApprovalRow'
import { HumanDecisionPrompt } from './HumanDecisionPrompt'
import { ToolApproval, useSecondsLeft } from './ToolApproval'

const DELAY_MS = 300

interface OpenRequestsProps {
  activeId: string
  /** Whether the side panel is shown in place of the messages, with the questions among them. */
  isCovered: boolean
}

/**
 * Shows the questions and approvals that aren't visible in the open conversation, so that none times out unnoticed.
 * Those of other conversations take only a line.
 */
export function OpenRequests({ activeId, isCovered }: OpenRequestsProps) {
  const waiting = useTaskStore(useShallow(({ tasks }) => tasks.filter(isWaitingForUser)))
  const seen = useSeenApprovals()
  // The one that times out first is at the top, so that a new one doesn't move the others.
  const requests = waiting.toReversed().flatMap((task) => {
    const { id, conversationId, prompts = [], approvals = [] } = task
    if (conversationId !== activeId) return <Elsewhere key={id} task={task} />
    const hidden = approvals.find(({ approvalId }) => !seen[approvalId])
    return [
      ...(hidden ? [<Approval key={hidden.approvalId} approval={hidden} />] : []),
      ...(isCovered ? prompts : []).map((prompt) => (
        <HumanDecisionPrompt key={prompt.promptId} taskId={id} prompt={prompt} />
      )),
    ]
  })
  if (requests.length === 0) return null
  return (
    <div className="open-requests">
      {requests.map((request) => (
        <Delayed key={request.key}>{request}</Delayed>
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
  return isDue && <div className="open-request">{children}</div>
}

const Approval = ({ approval }: { approval: PendingToolApproval }) => (
  <Card {...approvalStyle(approval)}>
    <ToolApproval approval={approval} />
  </Card>
)

/** Tells in one line that another conversation waits for the user. */
function Elsewhere({ task: { conversationId = '', title, approvals = [] } }: { task: AgentTask }) {
  const name = useConversationStore(
    ({ summaries }) => summaries?.find(({ id }) => id === conversationId)?.title,
  )
  const [approval] = approvals
  return (
    <div className="open-request-place">
      「<span title={name ?? title}>{name ?? title}</span>」
      {approval ? <Awaited approval={approval} /> : '在等你回答'}
      <Button kind="quiet" onClick={() => selectConversation(conversationId)}>
        去看看
      </Button>
    </div>
  )
}

function Awaited({ approval }: { approval: PendingToolApproval }) {
  const seconds = useSecondsLeft(approval)
  if (approval.isConnection) return '在等你同意'
  return `在等你同意，${seconds}s 后自动${approval.isDestructive ? '取消' : '允许'}`
}
