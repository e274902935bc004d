/*
 * Shows a pending tool call and sends the user's consent or refusal to the host through one shared
 * function. Its wording, colours and button texts depend on whether the call is destructive and
 * has a folder. Both buttons hang on one flag, which stays set after a successful reply.
 */
import { useState } from 'react'
import type { PendingToolApproval } from '../../../../../shared/agent/work'
import { Button } from '../../../controls/Button'
import { Card } from '../../../controls/Card'
import { ExactText } from './ExactText'

/** A tool call that waits for the user's consent. The agent takes the card away. */
export function ApprovalCard({ taskId, approval }: { taskId: string; approval: PendingToolApproval }) {
  const [isAnswered, setAnswered] = useState(false)
  const { approvalId, toolName, reason, subject, folder, isDestructive } = approval
  const answer = async (operation: 'approveTool' | 'rejectTool') => {
    // Set before the request goes out, so that a second click can't send another answer.
    setAnswered(true)
    const reply = await hostApi.agent[operation](taskId, toolName, approvalId).catch(() => undefined)
    // A failed request becomes undefined above and counts like an unsuccessful reply, so the user
    // can try again.
    if (!reply?.success) setAnswered(false)
  }
  return (
    <Card tone={isDestructive ? 'warning' : 'asking'} title={<ExactText text={`${reason}，需要你的确认`} />}>
      <pre>
        <ExactText text={subject} />
      </pre>
      {folder !== undefined && (
        <p>
          在 <ExactText text={folder} /> 中执行，不能撤销
        </p>
      )}
      <p>{isDestructive ? '3 分钟内没有确认，就不会执行。' : '2 分钟内没有回答，就会执行。'}</p>
      <div className="card-buttons">
        <Button disabled={isAnswered} onClick={() => answer('rejectTool')}>
          不允许
        </Button>
        <Button
          kind={isDestructive ? 'plain' : 'primary'}
          isDanger={isDestructive}
          disabled={isAnswered}
          onClick={() => answer('approveTool')}
        >
          {isDestructive && folder === undefined ? '允许删除' : '允许执行'}
        </Button>
      </div>
    </Card>
  )
}
