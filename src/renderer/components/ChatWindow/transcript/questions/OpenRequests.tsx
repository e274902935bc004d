import { useEffect, useState, type ReactNode } from 'react'
import { useShallow } from 'zustand/shallow'
import type { PendingToolApproval } from '../../../../../shared/agent/work'
import { useConversationStore } from '../../../../stores/conversations/conversationStore'
import { asksUser, type AgentTask } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/buttons/Button'
import { Card } from '../../../controls/layout/Card'
import { Dialog } from '../../../controls/overlays/Dialog'
import { selectConversation } from '../../state/chatStore'
import { DESTRUCTIVE, useSeenApprovals } from './ApprovalRow'
import { ToolApproval, useAnswer } from './ToolApproval'

const MOMENT_MS = 300

/** What waits for the user and can't be seen in the open conversation: nothing runs out of time unseen. */
export function OpenRequests({ activeId }: { activeId: string }) {
  const waiting = useTaskStore(useShallow(({ tasks }) => tasks.filter(asksUser)))
  const seen = useSeenApprovals()
  const approvals = waiting.flatMap(({ approvals = [] }) => approvals)
  const harmless = approvals.find(({ isDestructive }) => !isDestructive)
  // The first to run out of time stands first, and a new one moves none under the pointer.
  const unseen = waiting
    .toReversed()
    .filter(
      ({ conversationId, prompts = [], approvals = [] }) =>
        (prompts.length > 0 && conversationId !== activeId) ||
        approvals.some(({ isDestructive, approvalId }) => isDestructive && !seen[approvalId]),
    )
  return (
    <>
      {unseen.length > 0 && (
        <div className="open-requests">
          {unseen.map((task) => (
            <AfterAMoment key={task.id}>
              <OpenRequest task={task} isElsewhere={task.conversationId !== activeId} />
            </AfterAMoment>
          ))}
        </div>
      )}
      {harmless && <ToolApprovalDialog key={harmless.approvalId} approval={harmless} />}
    </>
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
  const approval = approvals.find(({ isDestructive }) => isDestructive)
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
        <Card tone="warning" title={DESTRUCTIVE}>
          {place}
          <ToolApproval key={approval.approvalId} approval={approval} />
        </Card>
      ) : (
        place
      )}
    </div>
  )
}

/** Of a call that runs by itself when nobody answers. */
function ToolApprovalDialog({ approval }: { approval: PendingToolApproval }) {
  const [, answer] = useAnswer(approval)
  return (
    <Dialog title="高危操作确认" isWarning width={480} onClose={() => answer(false)}>
      <ToolApproval approval={approval} />
    </Dialog>
  )
}
